-- The voices that a new archive offers in its lookup lists. One line per list: the list, its owner (the number
-- of the collection, -1 when all share it) and the voices. Change, add and remove at will.

CREATE TEMP TABLE elenco (TipoTab TEXT, TipoRac INTEGER, voci TEXT);

-- Shared by all collections
INSERT INTO elenco VALUES
('LINGUA', -1, '["Italiano","Inglese","Francese","Tedesco","Spagnolo","Portoghese","Russo","Greco","Latino","Arabo","Cinese","Giapponese","Dialetto","Più lingue"]'),
('NAZIONE', -1, '["Italia","Argentina","Australia","Austria","Belgio","Brasile","Canada","Cina","Danimarca","Egitto","Finlandia","Francia","Germania","Giappone","Grecia","India","Irlanda","Messico","Norvegia","Paesi Bassi","Polonia","Portogallo","Regno Unito","Repubblica Ceca","Romania","Russia","San Marino","Slovenia","Spagna","Stati Uniti","Svezia","Svizzera","Turchia","Ungheria"]'),
('PROPRIETA', -1, '["Mio","Di famiglia","Dei genitori","Dei figli","Della biblioteca","In prestito da altri"]'),
('STATO', -1, '["Nuovo","Ottimo","Buono","Discreto","Rovinato","Da riparare","Incompleto","Prestato","Smarrito"]'),
('DOVEACQ', -1, '["Negozio","Libreria","Edicola","Farmacia","Supermercato","Mercatino dell''usato","Fiera","Per corrispondenza","In rete","Da privato","Regalo","Eredità"]'),
('POS', -1, '["Soggiorno","Studio","Camera da letto","Camera dei ragazzi","Cucina","Bagno","Ingresso","Corridoio","Cantina","Soffitta","Garage","Ufficio","Casa di vacanza"]');

-- Books
INSERT INTO elenco VALUES
('AUTORE', 0, '["Autore anonimo","Autori vari","Dante Alighieri","Ludovico Ariosto","Giovanni Boccaccio","Carlo Collodi","Gabriele D''Annunzio","Edmondo De Amicis","Grazia Deledda","Ugo Foscolo","Carlo Goldoni","Giacomo Leopardi","Niccolò Machiavelli","Alessandro Manzoni","Giovanni Pascoli","Francesco Petrarca","Luigi Pirandello","Emilio Salgari","Matilde Serao","Italo Svevo","Torquato Tasso","Giovanni Verga","Jane Austen","Honoré de Balzac","Miguel de Cervantes","Charles Dickens","Fëdor Dostoevskij","Alexandre Dumas","Gustave Flaubert","Johann Wolfgang Goethe","Victor Hugo","Omero","Edgar Allan Poe","William Shakespeare","Stendhal","Robert Louis Stevenson","Lev Tolstoj","Mark Twain","Jules Verne","Virgilio"]'),
('GENERE', 0, '["Romanzo","Racconti","Romanzo storico","Giallo","Avventura","Fantascienza","Fantastico","Umorismo","Poesia","Teatro","Classici","Fiabe","Ragazzi","Fumetti","Biografia","Storia","Saggio","Filosofia","Religione","Scienza","Natura","Arte","Musica","Cinema","Fotografia","Viaggi","Cucina","Salute","Sport","Hobby","Informatica","Economia","Diritto","Dizionario","Enciclopedia","Scolastico","Manuale"]'),
('EDITORE', 0, '["Edizione dell''autore","Edizione fuori commercio","Editore non indicato","Università","Comune","Associazione"]'),
('TIPODIM', 0, '["pagine","volumi","fascicoli","tavole"]'),
('COLLANA', 0, '["Arte","Classici","Fantascienza","Gialli","Guide","I grandi romanzi","Manuali","Narrativa","Poesia","Ragazzi","Saggi","Storia","Tascabili","Teatro"]'),
('LIBERO1', 0, '["Da leggere","In lettura","Letto","Da rileggere","Solo consultazione"]'),
('LIBERO2', 0, '["Rilegato","Brossura","Tascabile","Con dedica","Prima edizione","Edizione numerata"]');

-- Magazines and newspapers
INSERT INTO elenco VALUES
('TESTATA', 1, '["Bollettino comunale","Giornale di quartiere","Giornale scolastico","Notiziario dell''associazione"]'),
('PERIODIC', 1, '["Quotidiano","Settimanale","Quindicinale","Mensile","Bimestrale","Trimestrale","Semestrale","Annuale","Numero unico","Irregolare"]'),
('GENERE', 1, '["Attualità","Politica","Economia","Cultura","Arte","Storia","Scienza","Natura","Viaggi","Arredamento","Cucina","Moda","Salute","Sport","Motori","Musica","Cinema","Fotografia","Informatica","Elettronica","Modellismo","Giochi","Fumetti","Ragazzi","Programmi televisivi"]'),
('EDITORE', 1, '["Editore non indicato","Associazione","Comune","Parrocchia","Scuola"]'),
('LIBERO1', 1, '["Da leggere","Letta","Da conservare","Da ritagliare","Da buttare"]'),
('LIBERO2', 1, '["Abbonamento","Con allegato","Senza allegato","Numero speciale","Supplemento"]'),
('ARGOMENTO', 8, '["Attualità","Intervista","Inchiesta","Recensione","Racconto","Progetto","Prova pratica","Guida all''acquisto","Ricetta","Itinerario","Storia","Scienza","Salute","Tecnica","Lettere"]'),
('AUTORE', 8, '["Redazione","Non firmato","Autori vari"]');

-- Audio
INSERT INTO elenco VALUES
('AUTORE', 2, '["Artisti vari","Tradizionale","Tomaso Albinoni","Johann Sebastian Bach","Ludwig van Beethoven","Vincenzo Bellini","Johannes Brahms","Fryderyk Chopin","Arcangelo Corelli","Claude Debussy","Gaetano Donizetti","Antonín Dvořák","Georg Friedrich Händel","Joseph Haydn","Franz Liszt","Felix Mendelssohn","Claudio Monteverdi","Wolfgang Amadeus Mozart","Niccolò Paganini","Giacomo Puccini","Gioachino Rossini","Domenico Scarlatti","Franz Schubert","Robert Schumann","Pëtr Il''ič Čajkovskij","Giuseppe Verdi","Antonio Vivaldi","Richard Wagner"]'),
('GENERE', 2, '["Classica","Sinfonica","Da camera","Opera lirica","Operetta","Sacra","Corale","Leggera italiana","Canzone d''autore","Pop","Rock","Jazz","Blues","Folk","Country","Reggae","Soul","Rap","Elettronica","Ballo liscio","Etnica","Colonna sonora","Natalizia","Infantile","Libro parlato","Corso di lingua","Effetti sonori"]'),
('EDITORE', 2, '["Autoproduzione","Casa non indicata","Etichetta indipendente","Registrazione propria"]'),
('SUPPORTO', 2, '["CD","Doppio CD","Musicassetta","Disco 33 giri","Disco 45 giri","Disco 78 giri","Nastro in bobina","DVD audio","File audio"]'),
('AUTTESTO', 2, '["Strumentale","Testo tradizionale","Testo dell''autore della musica","Arrigo Boito","Lorenzo Da Ponte","Giuseppe Giacosa","Luigi Illica","Francesco Maria Piave","Felice Romani"]'),
('LIBERO1', 2, '["Da ascoltare","Preferito","Da festa","Sottofondo","Per l''auto"]'),
('LIBERO2', 2, '["In studio","Dal vivo","Raccolta","Versione rimasterizzata","Copia personale"]');

-- Video
INSERT INTO elenco VALUES
('REGISTA', 3, '["Registi vari","Ripresa propria","Charlie Chaplin","Carl Theodor Dreyer","Sergej Ejzenštejn","Federico Fellini","David W. Griffith","Alfred Hitchcock","Buster Keaton","Fritz Lang","Georges Méliès","Friedrich Wilhelm Murnau","Giovanni Pastrone","Jean Renoir","Roberto Rossellini","Luchino Visconti"]'),
('GENERE', 3, '["Animazione","Avventura","Azione","Biografico","Comico","Commedia","Cortometraggio","Documentario","Drammatico","Fantascienza","Fantastico","Giallo","Guerra","Horror","Muto","Musicale","Opera e balletto","Ragazzi","Sentimentale","Spionaggio","Sport","Storico","Teatro","Telefilm","Viaggi","Video di famiglia","Western"]'),
('DISTRIBUT', 3, '["Distributore non indicato","Allegato a rivista","Cineteca","Nessuno (ripresa propria)"]'),
('PROVEN', 3, '["Originale","Copia personale","Da televisione","Da telecamera","Da pellicola","Dalla rete"]'),
('SUPPORTO', 3, '["DVD","Doppio DVD","Disco ad alta definizione","Videocassetta","Cassetta da telecamera","Pellicola 8 mm","Pellicola 16 mm","File video"]'),
('AUDIO', 3, '["Mono","Stereo","Surround 5.1","Surround 7.1","Doppio audio","Muto"]'),
('LIBERO1', 3, '["Da vedere","Visto","Da rivedere","Per i ragazzi","Per la famiglia"]'),
('LIBERO2', 3, '["Colore","Bianco e nero","Colorizzato","Versione integrale","Con sottotitoli"]');

-- Software
INSERT INTO elenco VALUES
('SISTEMA', 4, '["Personal computer","Computer portatile","Home computer","Console da gioco","Console portatile","Telefono","Tavoletta","Programma per la rete","Più sistemi"]'),
('GENERE', 4, '["Sistema operativo","Testi","Foglio di calcolo","Archivio dati","Contabilità","Disegno","Fotoritocco","Impaginazione","Musica","Video","Comunicazione","Programmazione","Protezione","Utilità","Didattica","Enciclopedia","Lingue","Viaggi e mappe","Gioco di avventura","Gioco di azione","Gioco di ruolo","Gioco di strategia","Gioco da tavolo","Simulazione","Sport","Rompicapo"]'),
('PRODUTT', 4, '["Produttore non indicato","Comunità di volontari","Scritto da me"]'),
('DISTRIBUT', 4, '["Distributore non indicato","Allegato a rivista","Distribuzione libera","Negozio","Scaricato dalla rete","Unito al computer"]'),
('SUPPORTO', 4, '["CD-ROM","DVD-ROM","Dischetto 3,5\"","Dischetto 5,25\"","Cartuccia","Cassetta","Chiave USB","File scaricato"]'),
('TIPODIM', 4, '["KB","MB","GB"]'),
('LIBERO1', 4, '["In uso","Da provare","Non più usato","Da aggiornare"]'),
('LIBERO2', 4, '["Licenza acquistata","Licenza libera","Versione dimostrativa","Versione di prova","Aggiornamento"]');

-- Medicines
INSERT INTO elenco VALUES
('GENERE', 5, '["Antibiotico","Antidolorifico","Antinfiammatorio","Antistaminico","Antisettico","Cardiovascolare","Cerotti e medicazioni","Collirio","Contro il raffreddore","Contro la febbre","Contro la tosse","Dermatologico","Digestivo","Fermenti lattici","Integratore","Lassativo","Omeopatico","Sedativo","Vitamine","Strumento"]'),
('PRODUTT', 5, '["Produttore non indicato","Erboristeria","Preparazione della farmacia"]'),
('TIPODIM', 5, '["compresse","capsule","bustine","fiale","flaconi","supposte","cerotti","ml","g","pezzi"]'),
('LIBERO1', 5, '["Adulti","Bambini","Anziani","Tutti","Animali domestici"]'),
('LIBERO2', 5, '["In frigorifero","Al riparo dalla luce","Sempre in casa","Per i viaggi","Da ricomprare"]');

-- Miscellaneous objects
INSERT INTO elenco VALUES
('UTILIZZO', 6, '["Ogni giorno","Ogni tanto","Nelle feste","In vacanza","Da esposizione","Da collezione","Di scorta","Non usato"]'),
('GENERE', 6, '["Attrezzo","Bigiotteria","Cartolina","Computer e accessori","Elettrodomestico","Fotografia","Francobollo","Gioco","Gioiello","Lampada","Mobile","Modellino","Moneta","Orologio","Porcellana","Quadro","Scultura","Stampa","Strumento musicale","Tappeto","Tessuto","Vino"]'),
('PRODUTT', 6, '["Produttore non indicato","Artigiano","Fatto in casa","Manifattura antica"]'),
('CATEGORIA', 6, '["Antiquariato","Arte","Arredamento","Casa","Collezionismo","Cucina","Elettronica","Giardino","Hobby","Modernariato","Sport","Ufficio"]'),
('TIPODIM', 6, '["cm","mm","m","kg","g","litri","pezzi"]'),
('LIBERO1', 6, '["Assicurato","In garanzia","Da assicurare","Da stimare"]'),
('LIBERO2', 6, '["Da tenere","Da vendere","Da scambiare","Da regalare"]');

-- People and contacts
INSERT INTO elenco VALUES
('TITOLO', 7, '["Sig.","Sig.ra","Dott.","Dott.ssa","Prof.","Prof.ssa","Ing.","Arch.","Avv.","Geom.","Rag.","Don","Spett.le","Famiglia"]'),
('GENERE', 7, '["Amici","Parenti","Colleghi","Vicini","Collezionisti","Medici","Scuola","Artigiani","Fornitori","Clienti","Negozi","Uffici pubblici","Associazioni","Emergenze"]'),
('STATO', 7, '["Ottimi","Buoni","Cordiali","Solo di lavoro","Saltuari","Da riprendere","Interrotti"]'),
('ZONA', 7, '["In città","Fuori città","In provincia","Nord","Centro","Sud","Isole","Estero"]'),
('LIBERO1', 7, '["Auguri di Natale","Auguri di compleanno","Inviti","Nessun invio"]'),
('LIBERO2', 7, '["Riservato","Da verificare","Indirizzo cambiato"]'),
('INIZIATIVA', 10, '["Mia","Sua","Di altri"]'),
('MODO', 10, '["Telefono","Di persona","Lettera","Posta elettronica","Messaggio","Fax"]'),
('MOTIVO', 10, '["Auguri","Appuntamento","Informazioni","Invito","Lavoro","Prestito","Restituzione","Saluti","Scambio","Vendita","Acquisto"]');
INSERT INTO elenco SELECT 'TIPOTEL' || value, 7, '["Casa","Ufficio","Cellulare","Fax","Negozio","Casa di vacanza","Genitori","Segreteria"]' FROM json_each('[1,2,3,4,5]');

INSERT INTO TAB (TipoTab, TipoRac, "Desc", "Default")
SELECT TipoTab, TipoRac, value, 0 FROM elenco, json_each(voci) ORDER BY TipoTab, TipoRac, json_each.id;

-- What new records receive by themselves
UPDATE TAB SET "Default" = -1
WHERE (TipoTab, TipoRac, "Desc") IN (VALUES ('LINGUA', -1, 'Italiano'), ('TIPODIM', 0, 'pagine'));

DROP TABLE elenco;

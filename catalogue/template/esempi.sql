-- A few items for every collection, so that a first look at the program shows something. They are invented, or
-- tell of works that belong to everybody. Run after the voices, on an archive without items.
--
-- One line is one item: its number, its collection and its columns. Lookup columns name their voice, which is
-- added to the list when it is missing; dates read year-month-day and durations hours:minutes:seconds here.

CREATE TEMP TABLE scheda (n INTEGER, rac INTEGER, dati TEXT);

-- Books
INSERT INTO scheda VALUES
(1, 0, '{"Cod":"L001","Titolo":"I promessi sposi","SottoTitolo":"Storia milanese del secolo XVII","TABAutoreID":"Alessandro Manzoni","TABGenereID":"Romanzo storico","TABEditoreID":"Edizioni Olmo Grigio","Anno":1995,"Dim":720,"TABTipoDimID":"pagine","TABCollanaID":"Classici","Edizione":"terza","TabLibero1ID":"Letto","TabStatoID":"Buono","TabDoveAcqID":"Libreria","DtaAcq":"1996-09-14","Valore":24000,"TabPosID":"Studio","DescPos":"Primo scaffale","Voto":9,"Note":"Con le illustrazioni dell''edizione del 1840."}'),
(2, 0, '{"Cod":"L002","Titolo":"Le avventure di Pinocchio","SottoTitolo":"Storia di un burattino","TABAutoreID":"Carlo Collodi","TABGenereID":"Ragazzi","TABEditoreID":"Edizioni Olmo Grigio","Anno":1988,"Dim":256,"TABTipoDimID":"pagine","TABCollanaID":"Ragazzi","TabLibero1ID":"Letto","TabStatoID":"Discreto","TabDoveAcqID":"Regalo","DtaAcq":"1989-12-25","Valore":12000,"TabPosID":"Camera dei ragazzi","Voto":10}'),
(3, 0, '{"Cod":"L003","Titolo":"Il giro del mondo in ottanta giorni","TABAutoreID":"Jules Verne","TABGenereID":"Avventura","TABEditoreID":"Casa Editrice Brezzalba","Anno":1992,"Dim":304,"TABTipoDimID":"pagine","TABCollanaID":"Ragazzi","TitoloOrig":"Le tour du monde en quatre-vingts jours","Traduttore":"Livia Corsi","TabLibero1ID":"Letto","TabStatoID":"Ottimo","TabDoveAcqID":"Mercatino dell''usato","DtaAcq":"1997-05-03","Valore":8000,"TabPosID":"Camera dei ragazzi","Voto":8}'),
(4, 0, '{"Cod":"L004","Titolo":"Orgoglio e pregiudizio","TABAutoreID":"Jane Austen","TABGenereID":"Romanzo","TABEditoreID":"Casa Editrice Brezzalba","Anno":1994,"Dim":416,"TABTipoDimID":"pagine","TABCollanaID":"Narrativa","TitoloOrig":"Pride and Prejudice","Traduttore":"Marta Olivi","TabLibero1ID":"In lettura","TabStatoID":"Nuovo","TabDoveAcqID":"Libreria","DtaAcq":"1998-02-07","Valore":18000,"TabPosID":"Camera da letto","Voto":9}'),
(5, 0, '{"Cod":"L005","Titolo":"Divina Commedia","SottoTitolo":"Inferno, Purgatorio, Paradiso","TABAutoreID":"Dante Alighieri","TABGenereID":"Poesia","TABEditoreID":"Edizioni Olmo Grigio","Anno":1985,"Dim":3,"TABTipoDimID":"volumi","TABCollanaID":"Classici","TabLibero1ID":"Solo consultazione","TabLibero2ID":"Rilegato","TabStatoID":"Ottimo","TabDoveAcqID":"Eredità","Valore":90000,"TabPosID":"Soggiorno","DescPos":"Vetrina","Voto":10}'),
(6, 0, '{"Cod":"L006","Titolo":"La cucina delle quattro stagioni","TABAutoreID":"Teresa Bonfanti","TABGenereID":"Cucina","TABEditoreID":"Edizione dell''autore","Anno":1997,"Dim":188,"TABTipoDimID":"pagine","TABCollanaID":"Manuali","TabLibero1ID":"Solo consultazione","TabLibero2ID":"Con dedica","TabStatoID":"Buono","TabDoveAcqID":"Fiera","DtaAcq":"1997-10-19","Valore":15000,"TabPosID":"Cucina","Voto":7}'),
(7, 0, '{"Cod":"L007","Titolo":"Sentieri dell''Appennino","SottoTitolo":"Quaranta escursioni per tutti","TABAutoreID":"Autori vari","TABGenereID":"Viaggi","TABEditoreID":"Associazione","Anno":1996,"Dim":144,"TABTipoDimID":"pagine","TABCollanaID":"Guide","TabLibero1ID":"Da leggere","TabStatoID":"Prestato","TabDoveAcqID":"Per corrispondenza","DtaAcq":"1997-03-22","Valore":11000,"TabPosID":"Ingresso","Note":"Prestato a Paolo Ferri il 2 maggio."}');

-- Magazines and newspapers; their articles
INSERT INTO scheda VALUES
(8, 1, '{"Cod":"R001","TABTestataID":"Il Giardino d''Inverno","Numero":12,"TABPeriodicitaID":"Mensile","Data":"1997-12-01","TABGenereID":"Natura","TABEditoreID":"Edizioni Fontemuta","Dim":96,"TabLibero1ID":"Da conservare","TabStatoID":"Ottimo","TabDoveAcqID":"Edicola","DtaAcq":"1997-12-03","Valore":4000,"TabPosID":"Studio"}'),
(9, 1, '{"Cod":"R002","TABTestataID":"Il Giardino d''Inverno","Numero":1,"TABPeriodicitaID":"Mensile","Data":"1998-01-01","TABGenereID":"Natura","TABEditoreID":"Edizioni Fontemuta","Dim":104,"TabLibero1ID":"Letta","TabLibero2ID":"Con allegato","TabStatoID":"Buono","TabDoveAcqID":"Edicola","DtaAcq":"1998-01-05","Valore":5000,"TabPosID":"Studio"}'),
(10, 1, '{"Cod":"R003","TABTestataID":"Cronache della Valle","Numero":18,"TABPeriodicitaID":"Settimanale","Data":"1998-04-30","TABGenereID":"Attualità","TABEditoreID":"Associazione","Dim":32,"TabLibero1ID":"Da ritagliare","TabStatoID":"Discreto","TabDoveAcqID":"Edicola","DtaAcq":"1998-04-30","Valore":1000,"TabPosID":"Cucina"}'),
(11, 1, '{"Cod":"R004","TABTestataID":"Binari in Miniatura","Numero":3,"TABPeriodicitaID":"Bimestrale","Data":"1998-05-01","TABGenereID":"Modellismo","TABEditoreID":"Edizioni Fontemuta","Dim":80,"TabLibero1ID":"Da leggere","TabLibero2ID":"Abbonamento","TabStatoID":"Nuovo","TabDoveAcqID":"Per corrispondenza","DtaAcq":"1998-05-06","Valore":7000,"TabPosID":"Cantina"}'),
(8, 8, '{"Titolo":"Le camelie che fioriscono a dicembre","TABArgomentoID":"Guida all''acquisto","TABAutoreID":"Elena Landi","Pagina":14,"NrPagine":6}'),
(8, 8, '{"Titolo":"Una serra in balcone","Sottotitolo":"Costruirla in un fine settimana","TABArgomentoID":"Progetto","TABAutoreID":"Redazione","Pagina":42,"NrPagine":4,"Note":"Provare con le misure del terrazzo."}'),
(9, 8, '{"Titolo":"Potare le rose","TABArgomentoID":"Tecnica","TABAutoreID":"Elena Landi","Pagina":20,"NrPagine":5}'),
(10, 8, '{"Titolo":"Riapre il mulino vecchio","TABArgomentoID":"Attualità","TABAutoreID":"Non firmato","Pagina":3,"NrPagine":1}'),
(11, 8, '{"Titolo":"Una stazione di campagna in scala","TABArgomentoID":"Progetto","TABAutoreID":"Dario Venturi","Pagina":28,"NrPagine":10}'),
(11, 8, '{"Titolo":"Neve e ghiaccio sul plastico","TABArgomentoID":"Tecnica","TABAutoreID":"Redazione","Pagina":50,"NrPagine":3}');

-- Audio; the tracks
INSERT INTO scheda VALUES
(12, 2, '{"Cod":"A001","Titolo":"Le quattro stagioni","TABAutoreID":"Antonio Vivaldi","TABGenereID":"Classica","TABEditoreID":"Dischi Fiordalisa","TABNazioneID":"Italia","Anno":1991,"Durata":"0:41:30","TABSupportoID":"CD","NrSupporti":1,"Originale":-1,"TabLibero1ID":"Preferito","TabLibero2ID":"In studio","TabStatoID":"Ottimo","TabDoveAcqID":"Negozio","DtaAcq":"1993-11-20","Valore":22000,"TabPosID":"Soggiorno","Voto":10}'),
(13, 2, '{"Cod":"A002","Titolo":"La traviata","TABAutoreID":"Giuseppe Verdi","TABGenereID":"Opera lirica","TABEditoreID":"Dischi Fiordalisa","TABNazioneID":"Italia","Anno":1989,"Durata":"2:12:05","TABSupportoID":"Doppio CD","NrSupporti":2,"Originale":-1,"TabLibero2ID":"Dal vivo","TabStatoID":"Buono","TabDoveAcqID":"Regalo","DtaAcq":"1990-06-02","Valore":38000,"TabPosID":"Soggiorno","Voto":9}'),
(14, 2, '{"Cod":"A003","Titolo":"Notturni","TABAutoreID":"Fryderyk Chopin","TABGenereID":"Classica","TABEditoreID":"Etichetta indipendente","TABNazioneID":"Polonia","Anno":1996,"Durata":"0:58:40","TABSupportoID":"CD","NrSupporti":1,"Originale":-1,"TabLibero1ID":"Sottofondo","TabStatoID":"Nuovo","TabDoveAcqID":"Negozio","DtaAcq":"1997-01-11","Valore":16000,"TabPosID":"Studio","Voto":8}'),
(15, 2, '{"Cod":"A004","Titolo":"Canti della mietitura","TABAutoreID":"Tradizionale","TABGenereID":"Folk","TABEditoreID":"Registrazione propria","TABNazioneID":"Italia","Anno":1986,"Durata":"0:45:00","TABSupportoID":"Musicassetta","NrSupporti":1,"Originale":0,"TabStatoID":"Discreto","TabPosID":"Cantina","Note":"Registrati alla festa del paese.","Voto":7}'),
(12, 9, '{"NrBrano":1,"Titolo":"La primavera","Durata":"0:10:25","NrSupporto":1,"TABAutoreID":"Antonio Vivaldi","TABGenereID":"Classica","TABAutoreTestoID":"Strumentale"}'),
(12, 9, '{"NrBrano":2,"Titolo":"L''estate","Durata":"0:10:50","NrSupporto":1,"TABAutoreID":"Antonio Vivaldi","TABGenereID":"Classica","TABAutoreTestoID":"Strumentale"}'),
(12, 9, '{"NrBrano":3,"Titolo":"L''autunno","Durata":"0:11:35","NrSupporto":1,"TABAutoreID":"Antonio Vivaldi","TABGenereID":"Classica","TABAutoreTestoID":"Strumentale"}'),
(12, 9, '{"NrBrano":4,"Titolo":"L''inverno","Durata":"0:08:40","NrSupporto":1,"TABAutoreID":"Antonio Vivaldi","TABGenereID":"Classica","TABAutoreTestoID":"Strumentale"}'),
(13, 9, '{"NrBrano":1,"Titolo":"Libiamo ne'' lieti calici","Durata":"0:03:10","NrSupporto":1,"TABAutoreID":"Giuseppe Verdi","TABGenereID":"Opera lirica","TABAutoreTestoID":"Francesco Maria Piave"}'),
(13, 9, '{"NrBrano":2,"Titolo":"Sempre libera","Durata":"0:04:05","NrSupporto":1,"TABAutoreID":"Giuseppe Verdi","TABGenereID":"Opera lirica","TABAutoreTestoID":"Francesco Maria Piave"}'),
(13, 9, '{"NrBrano":1,"Titolo":"Addio, del passato","Durata":"0:03:30","NrSupporto":2,"TABAutoreID":"Giuseppe Verdi","TABGenereID":"Opera lirica","TABAutoreTestoID":"Francesco Maria Piave"}');

-- Video
INSERT INTO scheda VALUES
(16, 3, '{"Cod":"V001","Titolo":"Viaggio nella Luna","TitoloOrig":"Le voyage dans la Lune","Anno":1902,"TABAutoreID":"Georges Méliès","TABGenereID":"Fantascienza","TABEditoreID":"Cineteca","TABNazioneID":"Francia","TABProvenID":"Originale","TABSupportoID":"Videocassetta","TABAudioID":"Muto","Durata":"0:14:00","TabLibero1ID":"Visto","TabLibero2ID":"Bianco e nero","TabStatoID":"Buono","TabDoveAcqID":"Fiera","DtaAcq":"1996-04-13","Valore":20000,"TabPosID":"Soggiorno","Voto":10,"Attori":"Georges Méliès, Bleuette Bernon"}'),
(17, 3, '{"Cod":"V002","Titolo":"Cabiria","Anno":1914,"TABAutoreID":"Giovanni Pastrone","TABGenereID":"Storico","TABEditoreID":"Cineteca","TABNazioneID":"Italia","TABProvenID":"Originale","TABSupportoID":"Videocassetta","TABAudioID":"Muto","Durata":"2:28:00","TabLibero1ID":"Da vedere","TabLibero2ID":"Bianco e nero","TabStatoID":"Ottimo","TabDoveAcqID":"Per corrispondenza","DtaAcq":"1997-09-30","Valore":30000,"TabPosID":"Soggiorno","Voto":8,"Attori":"Lidia Quaranta, Bartolomeo Pagano, Umberto Mozzato"}'),
(18, 3, '{"Cod":"V003","Titolo":"Nosferatu il vampiro","TitoloOrig":"Nosferatu, eine Symphonie des Grauens","Anno":1922,"TABAutoreID":"Friedrich Wilhelm Murnau","TABGenereID":"Horror","TABEditoreID":"Allegato a rivista","TABNazioneID":"Germania","TABProvenID":"Originale","TABSupportoID":"Videocassetta","TABAudioID":"Muto","Durata":"1:34:00","TabLibero1ID":"Visto","TabLibero2ID":"Bianco e nero","TabStatoID":"Buono","TabDoveAcqID":"Edicola","DtaAcq":"1998-03-02","Valore":10000,"TabPosID":"Studio","Voto":9,"Attori":"Max Schreck, Gustav von Wangenheim, Greta Schröder"}'),
(19, 3, '{"Cod":"V004","Titolo":"Vacanze al lago","Anno":1997,"TABAutoreID":"Ripresa propria","TABGenereID":"Video di famiglia","TABEditoreID":"Nessuno (ripresa propria)","TABNazioneID":"Italia","TABProvenID":"Da telecamera","TABSupportoID":"Cassetta da telecamera","TABAudioID":"Stereo","Durata":"0:52:00","TabLibero1ID":"Per la famiglia","TabLibero2ID":"Colore","TabStatoID":"Ottimo","DtaAcq":"1997-08-24","TabPosID":"Soggiorno"}');

-- Software
INSERT INTO scheda VALUES
(20, 4, '{"Cod":"S001","Titolo":"Conti di casa","TABSistemaID":"Personal computer","TABGenereID":"Contabilità","TABAutoreID":"Laboratorio Quadribosco","TABEditoreID":"Negozio","TABNazioneID":"Italia","NrSerie":"QF-0417-2298","Anno":1997,"TABSupportoID":"CD-ROM","NrSupporti":1,"Originale":-1,"Dim":18,"TABTipoDimID":"MB","Installato":-1,"TabLibero1ID":"In uso","TabLibero2ID":"Licenza acquistata","TabStatoID":"Ottimo","TabDoveAcqID":"Negozio","DtaAcq":"1997-11-08","Valore":49000,"TabPosID":"Studio","Voto":8,"Configurazione":"16 MB di memoria, 20 MB liberi sul disco"}'),
(21, 4, '{"Cod":"S002","Titolo":"Il tesoro dell''isola muta","TABSistemaID":"Personal computer","TABGenereID":"Gioco di avventura","TABAutoreID":"Officina Dragomuto","TABEditoreID":"Allegato a rivista","TABNazioneID":"Italia","Anno":1996,"TABSupportoID":"CD-ROM","NrSupporti":2,"Originale":-1,"Dim":640,"TABTipoDimID":"MB","Installato":0,"TabLibero1ID":"Da provare","TabStatoID":"Nuovo","TabDoveAcqID":"Edicola","DtaAcq":"1998-01-17","Valore":9000,"TabPosID":"Camera dei ragazzi"}'),
(22, 4, '{"Cod":"S003","Titolo":"Catalogo stellare","TABSistemaID":"Più sistemi","TABGenereID":"Didattica","TABAutoreID":"Comunità di volontari","TABEditoreID":"Distribuzione libera","Anno":1995,"TABSupportoID":"Dischetto 3,5\"","NrSupporti":3,"Originale":-1,"Dim":4,"TABTipoDimID":"MB","Installato":-1,"TabLibero1ID":"In uso","TabLibero2ID":"Licenza libera","TabStatoID":"Buono","TabDoveAcqID":"In rete","DtaAcq":"1996-12-29","Valore":0,"TabPosID":"Studio","Voto":7}');

-- Medicines
INSERT INTO scheda VALUES
(23, 5, '{"Cod":"M001","Titolo":"Compresse contro il mal di testa","TABGenereID":"Antidolorifico","TABEditoreID":"Produttore non indicato","Dim":20,"TABTipoDimID":"compresse","DtaScad":"1999-10-31","Ricetta":0,"TabLibero1ID":"Adulti","TabLibero2ID":"Sempre in casa","TabStatoID":"Nuovo","TabDoveAcqID":"Farmacia","DtaAcq":"1998-02-12","Valore":5000,"TabPosID":"Bagno","DescPos":"Armadietto, ripiano alto"}'),
(24, 5, '{"Cod":"M002","Titolo":"Sciroppo per la tosse","TABGenereID":"Contro la tosse","TABEditoreID":"Preparazione della farmacia","Dim":150,"TABTipoDimID":"ml","DtaScad":"1998-12-31","Ricetta":0,"TabLibero1ID":"Bambini","TabStatoID":"Buono","TabDoveAcqID":"Farmacia","DtaAcq":"1998-01-20","Valore":8000,"TabPosID":"Bagno","Note":"Un cucchiaio la sera."}'),
(25, 5, '{"Cod":"M003","Titolo":"Antibiotico in capsule","TABGenereID":"Antibiotico","TABEditoreID":"Produttore non indicato","Dim":12,"TABTipoDimID":"capsule","DtaScad":"1999-03-31","Ricetta":-1,"TabLibero1ID":"Adulti","TabLibero2ID":"Al riparo dalla luce","TabStatoID":"Incompleto","TabDoveAcqID":"Farmacia","DtaAcq":"1997-11-27","Valore":14000,"TabPosID":"Bagno"}'),
(26, 5, '{"Cod":"M004","Titolo":"Cerotti assortiti","TABGenereID":"Cerotti e medicazioni","TABEditoreID":"Produttore non indicato","Dim":40,"TABTipoDimID":"cerotti","DtaScad":"2001-06-30","Ricetta":0,"TabLibero1ID":"Tutti","TabLibero2ID":"Per i viaggi","TabStatoID":"Nuovo","TabDoveAcqID":"Supermercato","DtaAcq":"1998-05-16","Valore":3000,"TabPosID":"Cucina"}');

-- Miscellaneous objects
INSERT INTO scheda VALUES
(27, 6, '{"Cod":"O001","Titolo":"Orologio a pendolo","TABUtilizzoID":"Da esposizione","TABGenereID":"Orologio","TABEditoreID":"Manifattura antica","TABCategoriaID":"Antiquariato","Dim":180,"TABTipoDimID":"cm","TABNazioneID":"Austria","Numero":1,"TabLibero1ID":"Assicurato","TabLibero2ID":"Da tenere","TabStatoID":"Da riparare","TabDoveAcqID":"Eredità","Valore":850000,"TabPosID":"Ingresso","Voto":9,"Note":"Suona ogni quarto d''ora, quando vuole."}'),
(28, 6, '{"Cod":"O002","Titolo":"Locomotiva a vapore in scala","TABUtilizzoID":"Da collezione","TABGenereID":"Modellino","TABEditoreID":"Artigiano","TABCategoriaID":"Collezionismo","Dim":24,"TABTipoDimID":"cm","TABNazioneID":"Germania","Numero":1,"TabLibero2ID":"Da tenere","TabStatoID":"Ottimo","TabDoveAcqID":"Fiera","DtaAcq":"1995-10-07","Valore":210000,"TabPosID":"Studio","Voto":10}'),
(29, 6, '{"Cod":"O003","Titolo":"Servizio da tè in porcellana","TABUtilizzoID":"Nelle feste","TABGenereID":"Porcellana","TABEditoreID":"Manifattura antica","TABCategoriaID":"Casa","Dim":12,"TABTipoDimID":"pezzi","TABNazioneID":"Regno Unito","Numero":12,"TabLibero1ID":"Da stimare","TabStatoID":"Incompleto","TabDoveAcqID":"Mercatino dell''usato","DtaAcq":"1994-04-17","Valore":140000,"TabPosID":"Soggiorno","DescPos":"Credenza","Note":"Manca un piattino."}'),
(30, 6, '{"Cod":"O004","Titolo":"Cartoline della riviera, 1900-1930","TABUtilizzoID":"Da collezione","TABGenereID":"Cartolina","TABEditoreID":"Produttore non indicato","TABCategoriaID":"Collezionismo","TABNazioneID":"Italia","Numero":86,"TabLibero2ID":"Da scambiare","TabStatoID":"Buono","TabDoveAcqID":"Da privato","DtaAcq":"1996-07-21","Valore":175000,"TabPosID":"Studio","Voto":8}');

-- People; the contacts with them
INSERT INTO scheda VALUES
(31, 7, '{"Cod":"P001","Titolo":"Ferri Paolo","TABTitoloID":"Sig.","Indirizzo":"Via dei Tigli 14","cap":"50100","Citta":"Borgo Sereno","Provincia":"FI","TABZonaID":"In città","TABGenereID":"Amici","TabStatoID":"Ottimi","Tel1":"055 0100101","TABTel1ID":"Casa","Tel2":"055 0100102","TABTel2ID":"Ufficio","email":"paolo.ferri@example.com","TabLibero1ID":"Auguri di Natale","Note":"Ha il libro sui sentieri."}'),
(32, 7, '{"Cod":"P002","Titolo":"Landi Elena","TABTitoloID":"Dott.ssa","Indirizzo":"Piazza del Mercato 3","cap":"50200","Citta":"Villa Chiara","Provincia":"FI","TABZonaID":"Fuori città","TABGenereID":"Collezionisti","TabStatoID":"Cordiali","Tel1":"055 0100103","TABTel1ID":"Casa","Web":"www.example.org","TabLibero1ID":"Inviti"}'),
(33, 7, '{"Cod":"P003","Titolo":"Orologeria del Corso","TABTitoloID":"Spett.le","Indirizzo":"Corso Umberto 88","cap":"50100","Citta":"Borgo Sereno","Provincia":"FI","TABZonaID":"In città","Riferimento":"Sig. Martelli","TABGenereID":"Artigiani","TabStatoID":"Solo di lavoro","Tel1":"055 0100104","TABTel1ID":"Negozio","TabLibero1ID":"Nessun invio"}'),
(31, 10, '{"Data":"1998-05-02","TABIniziativaID":"Sua","TABModoID":"Di persona","TABMotivoID":"Prestito","Note":"Gli ho dato la guida dei sentieri."}'),
(31, 10, '{"Data":"1998-05-18","TABIniziativaID":"Mia","TABModoID":"Telefono","TABMotivoID":"Saluti"}'),
(32, 10, '{"Data":"1998-04-11","TABIniziativaID":"Sua","TABModoID":"Lettera","TABMotivoID":"Scambio","Note":"Propone dodici cartoline contro la serie delle stazioni."}'),
(33, 10, '{"Data":"1998-05-20","TABIniziativaID":"Mia","TABModoID":"Telefono","TABMotivoID":"Informazioni","Note":"Preventivo per il pendolo entro fine mese."}');

-- The owner and the language of most of them
UPDATE scheda SET dati = json_set(dati, '$.TabProprietaID', 'Mio') WHERE rac < 7;
UPDATE scheda SET dati = json_set(dati, '$.TABLinguaID', 'Italiano') WHERE rac < 5 OR rac = 7;
UPDATE scheda SET dati = json_set(dati, '$.TABNazioneID', 'Italia')
WHERE rac IN (0, 1, 7) AND dati ->> 'TABNazioneID' IS NULL;

-- Which list the voices of a column belong to. A row for one collection goes before one for all (Null).
CREATE TEMP TABLE lista (colonna TEXT, rac INTEGER, TipoTab TEXT, TipoRac INTEGER);
INSERT INTO lista VALUES
('TABAutoreID', NULL, 'AUTORE', NULL), ('TABAutoreID', 3, 'REGISTA', 3), ('TABAutoreID', 4, 'PRODUTT', 4),
('TABAutoreID', 9, 'AUTORE', 2), ('TABGenereID', NULL, 'GENERE', NULL), ('TABGenereID', 9, 'GENERE', 2),
('TABEditoreID', NULL, 'EDITORE', NULL), ('TABEditoreID', 3, 'DISTRIBUT', 3), ('TABEditoreID', 4, 'DISTRIBUT', 4),
('TABEditoreID', 5, 'PRODUTT', 5), ('TABEditoreID', 6, 'PRODUTT', 6),
('TABLinguaID', NULL, 'LINGUA', -1), ('TABNazioneID', NULL, 'NAZIONE', -1), ('TABTipoDimID', NULL, 'TIPODIM', NULL),
('TabLibero1ID', NULL, 'LIBERO1', NULL), ('TabLibero2ID', NULL, 'LIBERO2', NULL),
('TabProprietaID', NULL, 'PROPRIETA', -1), ('TabStatoID', NULL, 'STATO', -1), ('TabStatoID', 7, 'STATO', 7),
('TabDoveAcqID', NULL, 'DOVEACQ', -1), ('TabPosID', NULL, 'POS', -1), ('TABCollanaID', NULL, 'COLLANA', NULL),
('TABTestataID', NULL, 'TESTATA', NULL), ('TABPeriodicitaID', NULL, 'PERIODIC', NULL),
('TABSupportoID', NULL, 'SUPPORTO', NULL), ('TABProvenID', NULL, 'PROVEN', NULL), ('TABAudioID', NULL, 'AUDIO', NULL),
('TABSistemaID', NULL, 'SISTEMA', NULL), ('TABUtilizzoID', NULL, 'UTILIZZO', NULL),
('TABCategoriaID', NULL, 'CATEGORIA', NULL), ('TABTitoloID', NULL, 'TITOLO', NULL), ('TABZonaID', NULL, 'ZONA', NULL),
('TABTel1ID', NULL, 'TIPOTEL1', NULL), ('TABTel2ID', NULL, 'TIPOTEL2', NULL),
('TABArgomentoID', NULL, 'ARGOMENTO', NULL), ('TABAutoreTestoID', NULL, 'AUTTESTO', 2),
('TABIniziativaID', NULL, 'INIZIATIVA', NULL), ('TABModoID', NULL, 'MODO', NULL), ('TABMotivoID', NULL, 'MOTIVO', NULL);

CREATE TEMP TABLE valore AS
SELECT s.rowid AS scheda, s.rac, v.key AS colonna, v.value AS valore, l.TipoTab, coalesce(l.TipoRac, s.rac) AS TipoRac
FROM scheda s, json_each(s.dati) v
LEFT JOIN lista l ON l.rowid = (SELECT rowid FROM lista WHERE colonna = v.key AND (rac = s.rac OR rac IS NULL)
                                ORDER BY rac IS NULL LIMIT 1);

INSERT INTO TAB (TipoTab, TipoRac, "Desc", "Default")
SELECT DISTINCT TipoTab, TipoRac, valore, 0 FROM valore
WHERE TipoTab IS NOT NULL AND (TipoTab, TipoRac, valore) NOT IN (SELECT TipoTab, TipoRac, "Desc" FROM TAB);

UPDATE valore SET valore = CASE
  WHEN TipoTab IS NOT NULL THEN (SELECT ID FROM TAB t
    WHERE t.TipoTab = valore.TipoTab AND t.TipoRac = valore.TipoRac AND t."Desc" = valore)
  WHEN colonna IN ('Data', 'DtaAcq', 'DtaScad') THEN CAST(julianday(valore) - julianday('1899-12-30') AS INTEGER)
  WHEN colonna = 'Durata' THEN CAST(strftime('%s', '1970-01-01 0' || valore) AS INTEGER)
  ELSE valore END;
UPDATE scheda SET dati = (SELECT json_group_object(colonna, valore) FROM valore WHERE scheda = scheda.rowid);

INSERT INTO MAIN (TipoRac, RacID, Cod, Titolo, TABAutoreID, TABGenereID, TABEditoreID, TABLinguaID, TABNazioneID, Anno,
  Dim, TABTipoDimID, TabLibero1ID, TabLibero2ID, DescLibera, Note, TabProprietaID, TabStatoID, TabDoveAcqID, DtaAcq,
  Valore, TabPosID, DtaPos, DescPos, Voto)
SELECT rac, n, dati ->> 'Cod', dati ->> 'Titolo', coalesce(dati ->> 'TABAutoreID', 0),
  coalesce(dati ->> 'TABGenereID', 0), coalesce(dati ->> 'TABEditoreID', 0), coalesce(dati ->> 'TABLinguaID', 0),
  coalesce(dati ->> 'TABNazioneID', 0), dati ->> 'Anno', dati ->> 'Dim', coalesce(dati ->> 'TABTipoDimID', 0),
  coalesce(dati ->> 'TabLibero1ID', 0), coalesce(dati ->> 'TabLibero2ID', 0), NULL, dati ->> 'Note',
  coalesce(dati ->> 'TabProprietaID', 0), coalesce(dati ->> 'TabStatoID', 0), coalesce(dati ->> 'TabDoveAcqID', 0),
  dati ->> 'DtaAcq', dati ->> 'Valore', coalesce(dati ->> 'TabPosID', 0), NULL, dati ->> 'DescPos', dati ->> 'Voto'
FROM scheda WHERE rac < 8 ORDER BY n;

INSERT INTO LIB (ID, SottoTitolo, Edizione, TabCollanaID, TitoloOrig, Traduttore)
SELECT n, dati ->> 'SottoTitolo', dati ->> 'Edizione', coalesce(dati ->> 'TABCollanaID', 0), dati ->> 'TitoloOrig',
  dati ->> 'Traduttore' FROM scheda WHERE rac = 0;
INSERT INTO RIV (ID, TABTestataID, Numero, TABPeriodicitaID, Data)
SELECT n, coalesce(dati ->> 'TABTestataID', 0), dati ->> 'Numero', coalesce(dati ->> 'TABPeriodicitaID', 0),
  dati ->> 'Data' FROM scheda WHERE rac = 1;
INSERT INTO AUD (ID, Durata, TABSupportoID, NrSupporti, Originale)
SELECT n, dati ->> 'Durata', coalesce(dati ->> 'TABSupportoID', 0), dati ->> 'NrSupporti', dati ->> 'Originale'
FROM scheda WHERE rac = 2;
INSERT INTO VID (ID, TitoloOrig, TABProvenID, TABSupportoID, TABAudioID, Durata, Attori)
SELECT n, dati ->> 'TitoloOrig', coalesce(dati ->> 'TABProvenID', 0), coalesce(dati ->> 'TABSupportoID', 0),
  coalesce(dati ->> 'TABAudioID', 0), dati ->> 'Durata', dati ->> 'Attori' FROM scheda WHERE rac = 3;
INSERT INTO COM (ID, TABSistemaID, NrSerie, TABSupportoID, NrSupporti, Originale, Installato, Configurazione)
SELECT n, coalesce(dati ->> 'TABSistemaID', 0), dati ->> 'NrSerie', coalesce(dati ->> 'TABSupportoID', 0),
  dati ->> 'NrSupporti', dati ->> 'Originale', dati ->> 'Installato', dati ->> 'Configurazione'
FROM scheda WHERE rac = 4;
INSERT INTO MED (ID, DtaScad, Ricetta) SELECT n, dati ->> 'DtaScad', dati ->> 'Ricetta' FROM scheda WHERE rac = 5;
INSERT INTO OGG (ID, TABUtilizzoID, TABCategoriaID, Numero)
SELECT n, coalesce(dati ->> 'TABUtilizzoID', 0), coalesce(dati ->> 'TABCategoriaID', 0), dati ->> 'Numero'
FROM scheda WHERE rac = 6;
INSERT INTO PER (ID, TABTitoloID, Indirizzo, cap, Citta, Provincia, TABZonaID, Riferimento, Tel1, TABTel1ID, Tel2,
  TABTel2ID, email, Web)
SELECT n, coalesce(dati ->> 'TABTitoloID', 0), dati ->> 'Indirizzo', dati ->> 'cap', dati ->> 'Citta',
  dati ->> 'Provincia', coalesce(dati ->> 'TABZonaID', 0), dati ->> 'Riferimento', dati ->> 'Tel1',
  coalesce(dati ->> 'TABTel1ID', 0), dati ->> 'Tel2', coalesce(dati ->> 'TABTel2ID', 0), dati ->> 'email',
  dati ->> 'Web' FROM scheda WHERE rac = 7;

INSERT INTO RIVSUB (RivID, Titolo, Sottotitolo, TABArgomentoID, TABAutoreID, Pagina, NrPagine, Note)
SELECT n, dati ->> 'Titolo', dati ->> 'Sottotitolo', coalesce(dati ->> 'TABArgomentoID', 0),
  coalesce(dati ->> 'TABAutoreID', 0), dati ->> 'Pagina', dati ->> 'NrPagine', dati ->> 'Note'
FROM scheda WHERE rac = 8;
INSERT INTO AUDSUB (AudID, NrBrano, Durata, NrSupporto, Titolo, TABAutoreID, TABGenereID, TABAutoreTestoID)
SELECT n, dati ->> 'NrBrano', dati ->> 'Durata', dati ->> 'NrSupporto', dati ->> 'Titolo',
  coalesce(dati ->> 'TABAutoreID', 0), coalesce(dati ->> 'TABGenereID', 0), coalesce(dati ->> 'TABAutoreTestoID', 0)
FROM scheda WHERE rac = 9;
INSERT INTO PERSUB (PerID, Data, TABIniziativaID, TABModoID, TABMotivoID, Note)
SELECT n, dati ->> 'Data', coalesce(dati ->> 'TABIniziativaID', 0), coalesce(dati ->> 'TABModoID', 0),
  coalesce(dati ->> 'TABMotivoID', 0), dati ->> 'Note' FROM scheda WHERE rac = 10;

UPDATE CONT SET ID = (SELECT max(n) FROM scheda);

DROP TABLE scheda;
DROP TABLE lista;
DROP TABLE valore;

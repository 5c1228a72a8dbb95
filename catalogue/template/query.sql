-- The stored queries. The program reads and writes the collections through them: MAIN joined to the table of the
-- collection, every column under its own name and the two keys as "MAIN.ID" and, for the books, "LIB.ID". The
-- columns with a text of TAB are there to be shown and sorted by; they cannot be written.

BEGIN;

-- Books
CREATE VIEW Q_LIB AS SELECT
  MAIN.ID AS "MAIN.ID",
  TipoRac, RacID, Cod, Titolo, TABAutoreID, TABGenereID, TABEditoreID, TABLinguaID, TABNazioneID, Anno,
  Dim, TABTipoDimID, TabLibero1ID, TabLibero2ID, DescLibera, Note, TabProprietaID, TabStatoID,
  TabDoveAcqID, DtaAcq, Valore, TabPosID, DtaPos, DescPos, Voto,
  LIB.ID AS "LIB.ID",
  SottoTitolo, Edizione, TabCollanaID, TitoloOrig, Traduttore,
  (SELECT "Desc" FROM TAB WHERE ID = MAIN.TABAutoreID) AS Autore,
  (SELECT "Desc" FROM TAB WHERE ID = MAIN.TABGenereID) AS Genere,
  (SELECT "Desc" FROM TAB WHERE ID = MAIN.TABEditoreID) AS Editore,
  (SELECT "Desc" FROM TAB WHERE ID = MAIN.TABLinguaID) AS Lingua,
  (SELECT "Desc" FROM TAB WHERE ID = MAIN.TABNazioneID) AS Nazione,
  (SELECT "Desc" FROM TAB WHERE ID = MAIN.TABTipoDimID) AS TipoDimensione,
  (SELECT "Desc" FROM TAB WHERE ID = MAIN.TabLibero1ID) AS Libero1,
  (SELECT "Desc" FROM TAB WHERE ID = MAIN.TabLibero2ID) AS Libero2,
  (SELECT "Desc" FROM TAB WHERE ID = MAIN.TabProprietaID) AS Proprietario,
  (SELECT "Desc" FROM TAB WHERE ID = MAIN.TabStatoID) AS Stato,
  (SELECT "Desc" FROM TAB WHERE ID = MAIN.TabDoveAcqID) AS LuogoAcquisto,
  (SELECT "Desc" FROM TAB WHERE ID = MAIN.TabPosID) AS Posizione,
  (SELECT "Desc" FROM TAB WHERE ID = LIB.TabCollanaID) AS Collana
FROM MAIN JOIN LIB ON LIB.ID = MAIN.RacID;

-- Magazines and newspapers
CREATE VIEW Q_RIV AS SELECT
  MAIN.ID AS "MAIN.ID",
  TipoRac, RacID, Cod, Titolo, TABAutoreID, TABGenereID, TABEditoreID, TABLinguaID, TABNazioneID, Anno,
  Dim, TABTipoDimID, TabLibero1ID, TabLibero2ID, DescLibera, Note, TabProprietaID, TabStatoID,
  TabDoveAcqID, DtaAcq, Valore, TabPosID, DtaPos, DescPos, Voto,
  RIV.ID AS "RIV.ID",
  TABTestataID, Numero, TABPeriodicitaID, Data,
  (SELECT "Desc" FROM TAB WHERE ID = MAIN.TABGenereID) AS Genere,
  (SELECT "Desc" FROM TAB WHERE ID = MAIN.TABEditoreID) AS Editore,
  (SELECT "Desc" FROM TAB WHERE ID = MAIN.TABNazioneID) AS Nazione,
  (SELECT "Desc" FROM TAB WHERE ID = MAIN.TABLinguaID) AS Lingua,
  (SELECT "Desc" FROM TAB WHERE ID = MAIN.TabLibero1ID) AS Libero1,
  (SELECT "Desc" FROM TAB WHERE ID = MAIN.TabLibero2ID) AS Libero2,
  (SELECT "Desc" FROM TAB WHERE ID = MAIN.TabProprietaID) AS Proprietario,
  (SELECT "Desc" FROM TAB WHERE ID = MAIN.TabStatoID) AS Stato,
  (SELECT "Desc" FROM TAB WHERE ID = MAIN.TabDoveAcqID) AS LuogoAcquisto,
  (SELECT "Desc" FROM TAB WHERE ID = MAIN.TabPosID) AS Posizione,
  (SELECT "Desc" FROM TAB WHERE ID = RIV.TABTestataID) AS Testata,
  (SELECT "Desc" FROM TAB WHERE ID = RIV.TABPeriodicitaID) AS Periodicita
FROM MAIN JOIN RIV ON RIV.ID = MAIN.RacID;

-- Audio
CREATE VIEW Q_AUD AS SELECT
  MAIN.ID AS "MAIN.ID",
  TipoRac, RacID, Cod, Titolo, TABAutoreID, TABGenereID, TABEditoreID, TABLinguaID, TABNazioneID, Anno,
  Dim, TABTipoDimID, TabLibero1ID, TabLibero2ID, DescLibera, Note, TabProprietaID, TabStatoID,
  TabDoveAcqID, DtaAcq, Valore, TabPosID, DtaPos, DescPos, Voto,
  AUD.ID AS "AUD.ID",
  Durata, TABSupportoID, NrSupporti, Originale,
  (SELECT "Desc" FROM TAB WHERE ID = MAIN.TABAutoreID) AS Autore,
  (SELECT "Desc" FROM TAB WHERE ID = MAIN.TABGenereID) AS Genere,
  (SELECT "Desc" FROM TAB WHERE ID = MAIN.TABEditoreID) AS CasaDiscografica,
  (SELECT "Desc" FROM TAB WHERE ID = MAIN.TABNazioneID) AS Nazione,
  (SELECT "Desc" FROM TAB WHERE ID = MAIN.TABLinguaID) AS Lingua,
  (SELECT "Desc" FROM TAB WHERE ID = MAIN.TabLibero1ID) AS Libero1,
  (SELECT "Desc" FROM TAB WHERE ID = MAIN.TabLibero2ID) AS Libero2,
  (SELECT "Desc" FROM TAB WHERE ID = MAIN.TabProprietaID) AS Proprietario,
  (SELECT "Desc" FROM TAB WHERE ID = MAIN.TabStatoID) AS Stato,
  (SELECT "Desc" FROM TAB WHERE ID = MAIN.TabDoveAcqID) AS LuogoAcquisto,
  (SELECT "Desc" FROM TAB WHERE ID = MAIN.TabPosID) AS Posizione,
  (SELECT "Desc" FROM TAB WHERE ID = AUD.TABSupportoID) AS Supporto
FROM MAIN JOIN AUD ON AUD.ID = MAIN.RacID;

-- Video
CREATE VIEW Q_VID AS SELECT
  MAIN.ID AS "MAIN.ID",
  TipoRac, RacID, Cod, Titolo, TABAutoreID, TABGenereID, TABEditoreID, TABLinguaID, TABNazioneID, Anno,
  Dim, TABTipoDimID, TabLibero1ID, TabLibero2ID, DescLibera, Note, TabProprietaID, TabStatoID,
  TabDoveAcqID, DtaAcq, Valore, TabPosID, DtaPos, DescPos, Voto,
  VID.ID AS "VID.ID",
  TitoloOrig, TABProvenID, TABSupportoID, TABAudioID, Durata, Traccia, Inizio, Attori, Riconoscim,
  (SELECT "Desc" FROM TAB WHERE ID = MAIN.TABAutoreID) AS Regista,
  (SELECT "Desc" FROM TAB WHERE ID = MAIN.TABGenereID) AS Genere,
  (SELECT "Desc" FROM TAB WHERE ID = MAIN.TABEditoreID) AS Distributore,
  (SELECT "Desc" FROM TAB WHERE ID = MAIN.TABNazioneID) AS Nazione,
  (SELECT "Desc" FROM TAB WHERE ID = MAIN.TABLinguaID) AS Lingua,
  (SELECT "Desc" FROM TAB WHERE ID = MAIN.TabLibero1ID) AS Libero1,
  (SELECT "Desc" FROM TAB WHERE ID = MAIN.TabLibero2ID) AS Libero2,
  (SELECT "Desc" FROM TAB WHERE ID = MAIN.TabProprietaID) AS Proprietario,
  (SELECT "Desc" FROM TAB WHERE ID = MAIN.TabStatoID) AS Stato,
  (SELECT "Desc" FROM TAB WHERE ID = MAIN.TabDoveAcqID) AS LuogoAcquisto,
  (SELECT "Desc" FROM TAB WHERE ID = MAIN.TabPosID) AS Posizione,
  (SELECT "Desc" FROM TAB WHERE ID = VID.TABProvenID) AS Registrazione,
  (SELECT "Desc" FROM TAB WHERE ID = VID.TABSupportoID) AS Supporto,
  (SELECT "Desc" FROM TAB WHERE ID = VID.TABAudioID) AS Audio
FROM MAIN JOIN VID ON VID.ID = MAIN.RacID;

-- Software
CREATE VIEW Q_COM AS SELECT
  MAIN.ID AS "MAIN.ID",
  TipoRac, RacID, Cod, Titolo, TABAutoreID, TABGenereID, TABEditoreID, TABLinguaID, TABNazioneID, Anno,
  Dim, TABTipoDimID, TabLibero1ID, TabLibero2ID, DescLibera, Note, TabProprietaID, TabStatoID,
  TabDoveAcqID, DtaAcq, Valore, TabPosID, DtaPos, DescPos, Voto,
  COM.ID AS "COM.ID",
  TABSistemaID, NrSerie, TABSupportoID, NrSupporti, Originale, Installato, Configurazione,
  (SELECT "Desc" FROM TAB WHERE ID = MAIN.TABGenereID) AS Genere,
  (SELECT "Desc" FROM TAB WHERE ID = MAIN.TABAutoreID) AS Produttore,
  (SELECT "Desc" FROM TAB WHERE ID = MAIN.TABNazioneID) AS Nazione,
  (SELECT "Desc" FROM TAB WHERE ID = MAIN.TABEditoreID) AS Distributore,
  (SELECT "Desc" FROM TAB WHERE ID = MAIN.TABLinguaID) AS Lingua,
  (SELECT "Desc" FROM TAB WHERE ID = MAIN.TABTipoDimID) AS TipoDimensione,
  (SELECT "Desc" FROM TAB WHERE ID = MAIN.TabLibero1ID) AS Libero1,
  (SELECT "Desc" FROM TAB WHERE ID = MAIN.TabLibero2ID) AS Libero2,
  (SELECT "Desc" FROM TAB WHERE ID = MAIN.TabProprietaID) AS Proprietario,
  (SELECT "Desc" FROM TAB WHERE ID = MAIN.TabStatoID) AS Stato,
  (SELECT "Desc" FROM TAB WHERE ID = MAIN.TabDoveAcqID) AS LuogoAcquisto,
  (SELECT "Desc" FROM TAB WHERE ID = MAIN.TabPosID) AS Posizione,
  (SELECT "Desc" FROM TAB WHERE ID = COM.TABSistemaID) AS Sistema,
  (SELECT "Desc" FROM TAB WHERE ID = COM.TABSupportoID) AS Supporto
FROM MAIN JOIN COM ON COM.ID = MAIN.RacID;

-- Medicines
CREATE VIEW Q_MED AS SELECT
  MAIN.ID AS "MAIN.ID",
  TipoRac, RacID, Cod, Titolo, TABAutoreID, TABGenereID, TABEditoreID, TABLinguaID, TABNazioneID, Anno,
  Dim, TABTipoDimID, TabLibero1ID, TabLibero2ID, DescLibera, Note, TabProprietaID, TabStatoID,
  TabDoveAcqID, DtaAcq, Valore, TabPosID, DtaPos, DescPos, Voto,
  MED.ID AS "MED.ID",
  DtaScad, Ricetta,
  (SELECT "Desc" FROM TAB WHERE ID = MAIN.TABGenereID) AS Genere,
  (SELECT "Desc" FROM TAB WHERE ID = MAIN.TABEditoreID) AS Produttore,
  (SELECT "Desc" FROM TAB WHERE ID = MAIN.TABTipoDimID) AS TipoDimensione,
  (SELECT "Desc" FROM TAB WHERE ID = MAIN.TabLibero1ID) AS Libero1,
  (SELECT "Desc" FROM TAB WHERE ID = MAIN.TabLibero2ID) AS Libero2,
  (SELECT "Desc" FROM TAB WHERE ID = MAIN.TabProprietaID) AS Proprietario,
  (SELECT "Desc" FROM TAB WHERE ID = MAIN.TabStatoID) AS Stato,
  (SELECT "Desc" FROM TAB WHERE ID = MAIN.TabDoveAcqID) AS LuogoAcquisto,
  (SELECT "Desc" FROM TAB WHERE ID = MAIN.TabPosID) AS Posizione
FROM MAIN JOIN MED ON MED.ID = MAIN.RacID;

-- Miscellaneous objects
CREATE VIEW Q_OGG AS SELECT
  MAIN.ID AS "MAIN.ID",
  TipoRac, RacID, Cod, Titolo, TABAutoreID, TABGenereID, TABEditoreID, TABLinguaID, TABNazioneID, Anno,
  Dim, TABTipoDimID, TabLibero1ID, TabLibero2ID, DescLibera, Note, TabProprietaID, TabStatoID,
  TabDoveAcqID, DtaAcq, Valore, TabPosID, DtaPos, DescPos, Voto,
  OGG.ID AS "OGG.ID",
  TABUtilizzoID, TABCategoriaID, Numero,
  (SELECT "Desc" FROM TAB WHERE ID = MAIN.TABGenereID) AS Genere,
  (SELECT "Desc" FROM TAB WHERE ID = MAIN.TABEditoreID) AS Produttore,
  (SELECT "Desc" FROM TAB WHERE ID = MAIN.TABTipoDimID) AS TipoDimensione,
  (SELECT "Desc" FROM TAB WHERE ID = MAIN.TABNazioneID) AS Nazione,
  (SELECT "Desc" FROM TAB WHERE ID = MAIN.TabLibero1ID) AS Libero1,
  (SELECT "Desc" FROM TAB WHERE ID = MAIN.TabLibero2ID) AS Libero2,
  (SELECT "Desc" FROM TAB WHERE ID = MAIN.TabProprietaID) AS Proprietario,
  (SELECT "Desc" FROM TAB WHERE ID = MAIN.TabStatoID) AS Stato,
  (SELECT "Desc" FROM TAB WHERE ID = MAIN.TabDoveAcqID) AS LuogoAcquisto,
  (SELECT "Desc" FROM TAB WHERE ID = MAIN.TabPosID) AS Posizione,
  (SELECT "Desc" FROM TAB WHERE ID = OGG.TABUtilizzoID) AS Utilizzo,
  (SELECT "Desc" FROM TAB WHERE ID = OGG.TABCategoriaID) AS Categoria
FROM MAIN JOIN OGG ON OGG.ID = MAIN.RacID;

-- People and contacts
CREATE VIEW Q_PER AS SELECT
  MAIN.ID AS "MAIN.ID",
  TipoRac, RacID, Cod, Titolo, TABAutoreID, TABGenereID, TABEditoreID, TABLinguaID, TABNazioneID, Anno,
  Dim, TABTipoDimID, TabLibero1ID, TabLibero2ID, DescLibera, Note, TabProprietaID, TabStatoID,
  TabDoveAcqID, DtaAcq, Valore, TabPosID, DtaPos, DescPos, Voto,
  PER.ID AS "PER.ID",
  TABTitoloID, Indirizzo, cap, Citta, Provincia, TABZonaID, Riferimento, CodFisc, PartIva, Tel1, Tel2,
  Tel3, Tel4, Tel5, TABTel1ID, TABTel2ID, TABTel3ID, TABTel4ID, TABTel5ID, email, Web,
  (SELECT "Desc" FROM TAB WHERE ID = MAIN.TABNazioneID) AS Nazione,
  (SELECT "Desc" FROM TAB WHERE ID = MAIN.TABLinguaID) AS Lingua,
  (SELECT "Desc" FROM TAB WHERE ID = MAIN.TABGenereID) AS Categoria,
  (SELECT "Desc" FROM TAB WHERE ID = MAIN.TabStatoID) AS Rapporti,
  (SELECT "Desc" FROM TAB WHERE ID = MAIN.TabLibero1ID) AS Libero1,
  (SELECT "Desc" FROM TAB WHERE ID = MAIN.TabLibero2ID) AS Libero2,
  (SELECT "Desc" FROM TAB WHERE ID = PER.TABTitoloID) AS Appellativo,
  (SELECT "Desc" FROM TAB WHERE ID = PER.TABZonaID) AS Zona,
  (SELECT "Desc" FROM TAB WHERE ID = PER.TABTel1ID) AS TipoTel1,
  (SELECT "Desc" FROM TAB WHERE ID = PER.TABTel2ID) AS TipoTel2,
  (SELECT "Desc" FROM TAB WHERE ID = PER.TABTel3ID) AS TipoTel3,
  (SELECT "Desc" FROM TAB WHERE ID = PER.TABTel4ID) AS TipoTel4,
  (SELECT "Desc" FROM TAB WHERE ID = PER.TABTel5ID) AS TipoTel5
FROM MAIN JOIN PER ON PER.ID = MAIN.RacID;

-- Articles of a magazine
CREATE VIEW Q_RIVSUB AS SELECT
  ID, RivID, Titolo, Sottotitolo, TABArgomentoID, TABAutoreID, Pagina, NrPagine, Note,
  (SELECT "Desc" FROM TAB WHERE ID = RIVSUB.TABArgomentoID) AS Argomento,
  (SELECT "Desc" FROM TAB WHERE ID = RIVSUB.TABAutoreID) AS Autore
FROM RIVSUB;

-- Tracks of an audio item
CREATE VIEW Q_AUDSUB AS SELECT
  ID, AudID, NrBrano, Durata, NrSupporto, Titolo, TABAutoreID, TABGenereID, TABAutoreTestoID, Note,
  (SELECT "Desc" FROM TAB WHERE ID = AUDSUB.TABAutoreID) AS Autore,
  (SELECT "Desc" FROM TAB WHERE ID = AUDSUB.TABGenereID) AS Genere,
  (SELECT "Desc" FROM TAB WHERE ID = AUDSUB.TABAutoreTestoID) AS AutoreTesto
FROM AUDSUB;

-- Contacts with a person
CREATE VIEW Q_PERSUB AS SELECT
  ID, PerID, Data, TABIniziativaID, TABModoID, TABMotivoID, Note,
  (SELECT "Desc" FROM TAB WHERE ID = PERSUB.TABIniziativaID) AS Iniziativa,
  (SELECT "Desc" FROM TAB WHERE ID = PERSUB.TABModoID) AS Modo,
  (SELECT "Desc" FROM TAB WHERE ID = PERSUB.TABMotivoID) AS Motivo
FROM PERSUB;

-- The items of the collections 0 to 6 with what they have in common. People have no owner, place or value.
CREATE VIEW Q_ELENCHI_MULTIPLI_STEP1 AS SELECT
  P."Desc" AS Proprietario, S."Desc" AS Condizioni, D."Desc" AS LuogoAcquisto, L."Desc" AS Posizione, MAIN.TipoRac,
  CASE MAIN.TipoRac WHEN 0 THEN 'Libri' WHEN 1 THEN 'Riviste' WHEN 2 THEN 'Audio' WHEN 3 THEN 'Video'
    WHEN 4 THEN 'Software' WHEN 5 THEN 'Medicinali' WHEN 6 THEN 'Oggetti' END AS DescRac,
  MAIN.Cod AS cod, MAIN.Titolo AS titolo, MAIN.Valore AS valore
FROM MAIN
  LEFT JOIN TAB P ON P.ID = MAIN.TabProprietaID
  LEFT JOIN TAB S ON S.ID = MAIN.TabStatoID
  LEFT JOIN TAB D ON D.ID = MAIN.TabDoveAcqID
  LEFT JOIN TAB L ON L.ID = MAIN.TabPosID
WHERE MAIN.TipoRac BETWEEN 0 AND 6;

-- Every calculation replaces it; this one is what a new archive starts with.
CREATE VIEW Q_ELENCHI_MULTIPLI_STEP2 AS SELECT * FROM Q_ELENCHI_MULTIPLI_STEP1 ORDER BY Proprietario, TipoRac;

-- An action query shows the changes to make; its trigger makes those that are inserted into it.
-- Magazines have no title of their own: theirs reads "Testata n. 12 del 01-12-1997".
CREATE VIEW Q_AggiornaTitoliRiviste AS SELECT ID, Titolo FROM (
  SELECT MAIN.ID, MAIN.Titolo AS Attuale, substr(
    coalesce(TAB."Desc", '') || coalesce(' n. ' || nullif(RIV.Numero, 0), '')
      || coalesce(' del ' || strftime('%d-%m-%Y', RIV.Data + 2415018.5), ''), 1, 100) AS Titolo
  FROM MAIN JOIN RIV ON RIV.ID = MAIN.RacID LEFT JOIN TAB ON TAB.ID = RIV.TABTestataID)
WHERE Titolo IS NOT Attuale COLLATE BINARY;
CREATE TRIGGER Q_AggiornaTitoliRiviste_run INSTEAD OF INSERT ON Q_AggiornaTitoliRiviste BEGIN
  UPDATE MAIN SET Titolo = NEW.Titolo WHERE ID = NEW.ID;
END;

-- The totals of a grouping. Every calculation replaces the first two.
CREATE VIEW Q_GRUPPI_STEP1 AS SELECT * FROM Q_LIB;
CREATE VIEW Q_GRUPPI_STEP2 AS SELECT TABGenereID AS TabID, Count("MAIN.ID") AS TotQuantita, Sum(Valore) AS TotValore
FROM Q_GRUPPI_STEP1 GROUP BY TABGenereID ORDER BY TABGenereID;
-- A left join, or the items without a voice would be missing. They hold 0 or NULL: one group all the same.
CREATE VIEW Q_GRUPPI_STEP3 AS
SELECT TAB."Desc" AS "Desc", Sum(TotQuantita) AS TotQuantita, Sum(TotValore) AS TotValore
FROM Q_GRUPPI_STEP2 LEFT JOIN TAB ON TAB.ID = TabID GROUP BY TAB.ID ORDER BY "Desc";

COMMIT;

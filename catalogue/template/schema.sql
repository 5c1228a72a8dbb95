-- The tables of an archive. The build runs schema.sql, query.sql, disposizione.sql and voci.sql into the
-- template that new archives are copied from, and esempi.sql on top of it into the archive of the first start.
--
-- Lookup columns (TAB...ID) hold the number of a voice in TAB; 0 or NULL is no voice.
-- Dates are day numbers (day 0 is 30 December 1899), times are seconds, truth values are -1 and 0.
-- Index X of table T is called T_X; index 1u is the table's primary key.

PRAGMA page_size = 4096;
BEGIN;

-- The common part of every item. TipoRac is its collection, RacID the number of its row in the collection's table.
CREATE TABLE MAIN (
  ID             INTEGER PRIMARY KEY AUTOINCREMENT,
  TipoRac        INTEGER,
  RacID          INTEGER,
  Cod            TEXT(15)  COLLATE NOCASE,
  Titolo         TEXT(100) COLLATE NOCASE,
  TABAutoreID    INTEGER,
  TABGenereID    INTEGER,
  TABEditoreID   INTEGER,
  TABLinguaID    INTEGER,
  TABNazioneID   INTEGER,
  Anno           INTEGER,
  Dim            INTEGER,
  TABTipoDimID   INTEGER,
  TabLibero1ID   INTEGER,
  TabLibero2ID   INTEGER,
  DescLibera     TEXT(50)  COLLATE NOCASE,
  Note           TEXT      COLLATE NOCASE,
  TabProprietaID INTEGER,
  TabStatoID     INTEGER,
  TabDoveAcqID   INTEGER,
  DtaAcq         DATE,
  Valore         REAL,
  TabPosID       INTEGER,
  DtaPos         DATE,
  DescPos        TEXT(50)  COLLATE NOCASE,
  Voto           INTEGER
);
CREATE UNIQUE INDEX MAIN_2 ON MAIN (RacID);

CREATE TABLE LIB (
  ID           INTEGER PRIMARY KEY,
  SottoTitolo  TEXT(100) COLLATE NOCASE,
  Edizione     TEXT(30)  COLLATE NOCASE,
  TabCollanaID INTEGER,
  TitoloOrig   TEXT(100) COLLATE NOCASE,
  Traduttore   TEXT(30)  COLLATE NOCASE
);

CREATE TABLE RIV (
  ID               INTEGER PRIMARY KEY,
  TABTestataID     INTEGER,
  Numero           INTEGER,
  TABPeriodicitaID INTEGER,
  Data             DATE
);

CREATE TABLE AUD (
  ID            INTEGER PRIMARY KEY,
  Durata        TIME,
  TABSupportoID INTEGER,
  NrSupporti    INTEGER,
  Originale     BOOL
);

CREATE TABLE VID (
  ID            INTEGER PRIMARY KEY,
  TitoloOrig    TEXT(100) COLLATE NOCASE,
  TABProvenID   INTEGER,
  TABSupportoID INTEGER,
  TABAudioID    INTEGER,
  Durata        TIME,
  Traccia       INTEGER,
  Inizio        TIME,
  Attori        TEXT COLLATE NOCASE,
  Riconoscim    TEXT COLLATE NOCASE
);

CREATE TABLE COM (
  ID             INTEGER PRIMARY KEY,
  TABSistemaID   INTEGER,
  NrSerie        TEXT(40) COLLATE NOCASE,
  TABSupportoID  INTEGER,
  NrSupporti     INTEGER,
  Originale      BOOL,
  Installato     BOOL,
  Configurazione TEXT COLLATE NOCASE
);

CREATE TABLE MED (
  ID      INTEGER PRIMARY KEY,
  DtaScad DATE,
  Ricetta BOOL
);

CREATE TABLE OGG (
  ID             INTEGER PRIMARY KEY,
  TABUtilizzoID  INTEGER,
  TABCategoriaID INTEGER,
  Numero         INTEGER
);

CREATE TABLE PER (
  ID          INTEGER PRIMARY KEY,
  TABTitoloID INTEGER,
  Indirizzo   TEXT(150) COLLATE NOCASE,
  cap         TEXT(6)   COLLATE NOCASE,
  Citta       TEXT(100) COLLATE NOCASE,
  Provincia   TEXT(2)   COLLATE NOCASE,
  TABZonaID   INTEGER,
  Riferimento TEXT(100) COLLATE NOCASE,
  CodFisc     TEXT(20)  COLLATE NOCASE,
  PartIva     TEXT(20)  COLLATE NOCASE,
  Tel1        TEXT(18)  COLLATE NOCASE,
  Tel2        TEXT(18)  COLLATE NOCASE,
  Tel3        TEXT(18)  COLLATE NOCASE,
  Tel4        TEXT(18)  COLLATE NOCASE,
  Tel5        TEXT(18)  COLLATE NOCASE,
  TABTel1ID   INTEGER,
  TABTel2ID   INTEGER,
  TABTel3ID   INTEGER,
  TABTel4ID   INTEGER,
  TABTel5ID   INTEGER,
  email       TEXT(50)  COLLATE NOCASE,
  Web         TEXT(50)  COLLATE NOCASE
);

-- Articles of a magazine, tracks of an audio item, contacts with a person
CREATE TABLE RIVSUB (
  ID             INTEGER PRIMARY KEY AUTOINCREMENT,
  RivID          INTEGER,
  Titolo         TEXT(150) COLLATE NOCASE,
  Sottotitolo    TEXT(150) COLLATE NOCASE,
  TABArgomentoID INTEGER,
  TABAutoreID    INTEGER,
  Pagina         INTEGER,
  NrPagine       INTEGER,
  Note           TEXT COLLATE NOCASE
);
CREATE INDEX RIVSUB_2 ON RIVSUB (RivID);

CREATE TABLE AUDSUB (
  ID               INTEGER PRIMARY KEY AUTOINCREMENT,
  AudID            INTEGER,
  NrBrano          INTEGER,
  Durata           TIME,
  NrSupporto       INTEGER,
  Titolo           TEXT(100) COLLATE NOCASE,
  TABAutoreID      INTEGER,
  TABGenereID      INTEGER,
  TABAutoreTestoID INTEGER,
  Note             TEXT COLLATE NOCASE
);
CREATE INDEX AUDSUB_2 ON AUDSUB (AudID);

CREATE TABLE PERSUB (
  ID            INTEGER PRIMARY KEY AUTOINCREMENT,
  PerID         INTEGER,
  Data          DATE,
  TABIniziativaID INTEGER,
  TABModoID     INTEGER,
  TABMotivoID   INTEGER,
  Note          TEXT COLLATE NOCASE
);
CREATE INDEX PERSUB_2 ON PERSUB (PerID);

-- The voices of the lookup lists. A list is TipoTab with its owner TipoRac, -1 for all collections.
CREATE TABLE TAB (
  ID        INTEGER PRIMARY KEY AUTOINCREMENT,
  TipoTab   TEXT COLLATE NOCASE,
  TipoRac   INTEGER,
  "Desc"    TEXT COLLATE NOCASE,
  "Default" BOOL DEFAULT 0
);
CREATE INDEX TAB_2 ON TAB (TipoTab, TipoRac, "Desc");
CREATE INDEX TAB_3 ON TAB (TipoTab, TipoRac, "Default");

-- The archive's own settings
CREATE TABLE CFG (
  dsc  TEXT COLLATE NOCASE PRIMARY KEY,
  nVal REAL,
  sVal TEXT
);
-- An access code is kept as a verifier; this text can be none, so the archive opens without a code.
INSERT INTO CFG VALUES
  ('PWD', 0, 'senza codice'),
  ('DB_VERSION', 1, NULL),
  ('DB_APPLICATION', 0, 'SCF98');

-- One row: the last number given to an item
CREATE TABLE CONT (ID INTEGER);
INSERT INTO CONT VALUES (0);

-- The columns of the record lists; widths in twips, 15 to a pixel
CREATE TABLE GRDCONFIG (
  NomeQuery TEXT COLLATE NOCASE,
  Colonna   INTEGER,
  NomeCampo TEXT,
  titolo    TEXT,
  Larghezza REAL,
  PRIMARY KEY (NomeQuery, Colonna)
);

COMMIT;

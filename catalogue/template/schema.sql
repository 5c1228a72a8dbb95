-- The tables of an archive. The build runs schema.sql, query.sql, disposizione.sql and voci.sql into the
-- template that new archives are copied from, and esempi.sql on top of it into the archive of the first start.
--
-- Lookup columns (TAB...ID) hold the number of a voice in TAB; 0 or NULL is no voice. The program's conditions
-- look for 0, so it is the default.
-- Dates are day numbers (day 0 is 30 December 1899), times are seconds, truth values are -1 and 0.

PRAGMA page_size = 4096;
BEGIN;

-- The common part of every item. TipoRac is its collection, RacID the number of its row in the collection's table.
CREATE TABLE MAIN (
  ID             INTEGER PRIMARY KEY AUTOINCREMENT,
  TipoRac        INTEGER,
  RacID          INTEGER,
  Cod            TEXT(15)  COLLATE NOCASE,
  Titolo         TEXT(100) COLLATE NOCASE,
  TABAutoreID    INTEGER DEFAULT 0,
  TABGenereID    INTEGER DEFAULT 0,
  TABEditoreID   INTEGER DEFAULT 0,
  TABLinguaID    INTEGER DEFAULT 0,
  TABNazioneID   INTEGER DEFAULT 0,
  Anno           INTEGER,
  Dim            INTEGER,
  TABTipoDimID   INTEGER DEFAULT 0,
  TabLibero1ID   INTEGER DEFAULT 0,
  TabLibero2ID   INTEGER DEFAULT 0,
  DescLibera     TEXT(50)  COLLATE NOCASE,
  Note           TEXT      COLLATE NOCASE,
  TabProprietaID INTEGER DEFAULT 0,
  TabStatoID     INTEGER DEFAULT 0,
  TabDoveAcqID   INTEGER DEFAULT 0,
  DtaAcq         DATE,
  Valore         REAL,
  TabPosID       INTEGER DEFAULT 0,
  DtaPos         DATE,
  DescPos        TEXT(50)  COLLATE NOCASE,
  Voto           INTEGER
);
CREATE UNIQUE INDEX MAIN_2 ON MAIN (RacID);

CREATE TABLE LIB (
  ID           INTEGER PRIMARY KEY,
  SottoTitolo  TEXT(100) COLLATE NOCASE,
  Edizione     TEXT(30)  COLLATE NOCASE,
  TabCollanaID INTEGER DEFAULT 0,
  TitoloOrig   TEXT(100) COLLATE NOCASE,
  Traduttore   TEXT(30)  COLLATE NOCASE
);

CREATE TABLE RIV (
  ID               INTEGER PRIMARY KEY,
  TABTestataID     INTEGER DEFAULT 0,
  Numero           INTEGER,
  TABPeriodicitaID INTEGER DEFAULT 0,
  Data             DATE
);

CREATE TABLE AUD (
  ID            INTEGER PRIMARY KEY,
  Durata        TIME,
  TABSupportoID INTEGER DEFAULT 0,
  NrSupporti    INTEGER,
  Originale     BOOL DEFAULT 0
);

CREATE TABLE VID (
  ID            INTEGER PRIMARY KEY,
  TitoloOrig    TEXT(100) COLLATE NOCASE,
  TABProvenID   INTEGER DEFAULT 0,
  TABSupportoID INTEGER DEFAULT 0,
  TABAudioID    INTEGER DEFAULT 0,
  Durata        TIME,
  Traccia       INTEGER,
  Inizio        TIME,
  Attori        TEXT COLLATE NOCASE,
  Riconoscim    TEXT COLLATE NOCASE
);

CREATE TABLE COM (
  ID             INTEGER PRIMARY KEY,
  TABSistemaID   INTEGER DEFAULT 0,
  NrSerie        TEXT(40) COLLATE NOCASE,
  TABSupportoID  INTEGER DEFAULT 0,
  NrSupporti     INTEGER,
  Originale      BOOL DEFAULT 0,
  Installato     BOOL DEFAULT 0,
  Configurazione TEXT COLLATE NOCASE
);

CREATE TABLE MED (
  ID      INTEGER PRIMARY KEY,
  DtaScad DATE,
  Ricetta BOOL DEFAULT 0
);

CREATE TABLE OGG (
  ID             INTEGER PRIMARY KEY,
  TABUtilizzoID  INTEGER DEFAULT 0,
  TABCategoriaID INTEGER DEFAULT 0,
  Numero         INTEGER
);

CREATE TABLE PER (
  ID          INTEGER PRIMARY KEY,
  TABTitoloID INTEGER DEFAULT 0,
  Indirizzo   TEXT(150) COLLATE NOCASE,
  cap         TEXT(6)   COLLATE NOCASE,
  Citta       TEXT(100) COLLATE NOCASE,
  Provincia   TEXT(2)   COLLATE NOCASE,
  TABZonaID   INTEGER DEFAULT 0,
  Riferimento TEXT(100) COLLATE NOCASE,
  CodFisc     TEXT(20)  COLLATE NOCASE,
  PartIva     TEXT(20)  COLLATE NOCASE,
  Tel1        TEXT(18)  COLLATE NOCASE,
  Tel2        TEXT(18)  COLLATE NOCASE,
  Tel3        TEXT(18)  COLLATE NOCASE,
  Tel4        TEXT(18)  COLLATE NOCASE,
  Tel5        TEXT(18)  COLLATE NOCASE,
  TABTel1ID   INTEGER DEFAULT 0,
  TABTel2ID   INTEGER DEFAULT 0,
  TABTel3ID   INTEGER DEFAULT 0,
  TABTel4ID   INTEGER DEFAULT 0,
  TABTel5ID   INTEGER DEFAULT 0,
  email       TEXT(50)  COLLATE NOCASE,
  Web         TEXT(50)  COLLATE NOCASE
);

-- Articles of a magazine, tracks of an audio item, contacts with a person
CREATE TABLE RIVSUB (
  ID             INTEGER PRIMARY KEY AUTOINCREMENT,
  RivID          INTEGER,
  Titolo         TEXT(150) COLLATE NOCASE,
  Sottotitolo    TEXT(150) COLLATE NOCASE,
  TABArgomentoID INTEGER DEFAULT 0,
  TABAutoreID    INTEGER DEFAULT 0,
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
  TABAutoreID      INTEGER DEFAULT 0,
  TABGenereID      INTEGER DEFAULT 0,
  TABAutoreTestoID INTEGER DEFAULT 0,
  Note             TEXT COLLATE NOCASE
);
CREATE INDEX AUDSUB_2 ON AUDSUB (AudID);

CREATE TABLE PERSUB (
  ID            INTEGER PRIMARY KEY AUTOINCREMENT,
  PerID         INTEGER,
  Data          DATE,
  TABIniziativaID INTEGER DEFAULT 0,
  TABModoID     INTEGER DEFAULT 0,
  TABMotivoID   INTEGER DEFAULT 0,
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

import type { Migration } from '../storage/migration.ts'

export const libraryTables: Migration[] = [
  {
    name: 'artifacts',
    // The column `pending` lists the files of a change that isn't completed yet.
    sql: `
      CREATE TABLE artifact (id TEXT PRIMARY KEY, body TEXT NOT NULL, seq INTEGER NOT NULL DEFAULT 0, pending TEXT)
        WITHOUT ROWID;
      CREATE TABLE artifact_collection (artifact TEXT, name TEXT, PRIMARY KEY (artifact, name)) WITHOUT ROWID;
      CREATE TABLE artifact_doc (n INTEGER PRIMARY KEY, artifact TEXT NOT NULL, collection TEXT NOT NULL,
        id TEXT NOT NULL, data TEXT NOT NULL, created INTEGER NOT NULL, updated INTEGER NOT NULL, writer TEXT NOT NULL,
        UNIQUE (artifact, collection, id));
      CREATE INDEX artifact_doc_in_order ON artifact_doc (artifact, collection);`,
  },
]

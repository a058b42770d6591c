import type { Migration } from '../storage/migration.ts'

export const forgeTables: Migration[] = [
  {
    name: 'forge-answers',
    sql: 'CREATE TABLE forge_answer (key TEXT PRIMARY KEY, at INTEGER NOT NULL, body TEXT NOT NULL) WITHOUT ROWID',
  },
]

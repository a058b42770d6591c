import type { StorageNotice } from '@shared/contract/app.ts'

/** A change of the tables, run once in each database; the name is what tells it from the others. */
export interface Migration {
  name: string
  sql: string
}

/** Tells the person that something stored could not be read or can't be changed. */
export type TellPerson = (notice: StorageNotice) => void

import type { StorageNotice } from '@shared/contract/app.ts'

/** A change of the database's tables. It is made once in each database, and is recognised by its name. */
export interface Migration {
  name: string
  sql: string
}

export type TellPerson = (notice: StorageNotice) => void

import type { StorageNotice } from '@shared/contract/app.ts'

/** A change of the tables, applied once to each database. The name identifies it. */
export interface Migration {
  name: string
  sql: string
}

export type TellPerson = (notice: StorageNotice) => void

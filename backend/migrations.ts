import { usageTables } from './ai-usage/usage-store.ts'
import { threadTables } from './ai/thread-store.ts'
import { libraryTables } from './library/library-tables.ts'
import { forgeTables } from './pull-requests/forge-tables.ts'
import { taskTables } from './tasks/task-store.ts'
import { commandHistoryTables } from './terminals/history/command-history.ts'
import { appDataTables } from './workspace/app-data.ts'
import type { Migration } from './storage/migration.ts'
import { documentTables } from './storage/documents.ts'

/**
 * The tables of all services, in the order in which they were added. Only add to this list: a change that was made once is never
 * made again.
 */
export const migrations: Migration[] = [
  ...documentTables,
  ...threadTables,
  ...taskTables,
  ...appDataTables,
  ...forgeTables,
  ...commandHistoryTables,
  ...usageTables,
  ...libraryTables,
]

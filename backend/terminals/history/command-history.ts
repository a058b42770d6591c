import type {
  TerminalCommandHistory,
  TerminalCommandHistoryEntry,
  TerminalCommandHistoryQuery,
  TerminalCommandHistoryScope,
} from '@shared/contract/terminal-prompt.ts'
import type { Database } from '../../storage/database.ts'
import type { Migration } from '../../storage/migration.ts'

export const commandHistoryTables: Migration[] = [
  {
    name: 'terminal-command-history',
    sql: `
      CREATE TABLE terminal_command (
        runtimeKey TEXT NOT NULL,
        command TEXT NOT NULL,
        projectId TEXT,
        cwd TEXT,
        useCount INTEGER NOT NULL,
        lastUsedAtMs INTEGER NOT NULL,
        exitCode INTEGER,
        durationMs INTEGER,
        PRIMARY KEY (runtimeKey, command)
      ) WITHOUT ROWID;
      CREATE INDEX terminal_command_time ON terminal_command (lastUsedAtMs);
      CREATE INDEX terminal_command_project ON terminal_command (projectId, lastUsedAtMs);`,
  },
]

export type RunCommand = Omit<TerminalCommandHistoryEntry, 'useCount' | 'scopeTier'> & {
  runtimeKey: string
  /**
   * How much this entry adds to the command's number of uses. It is 0 for the end of a command, because its start was counted
   * already.
   */
  uses: 0 | 1
}

/** How far the table may exceed its limit before the oldest rows are deleted, so that this happens rarely. */
const ROOM = 200
/**
 * Selects each command once. SQLite takes columns without an aggregate from the row that has the maximum, so `exitCode` is that
 * of the latest use.
 */
const select = (tier: 1 | 2 | 3, where: string) => `
  SELECT command, sum(useCount) AS useCount, max(lastUsedAtMs) AS lastUsedAtMs, ${tier} AS scopeTier,
    runtimeKey, cwd, projectId, exitCode, durationMs
  FROM terminal_command
  WHERE ${where} AND (:text = '' OR instr(lower(command), lower(:text))) AND (NOT :failedOnly OR exitCode <> 0)
  GROUP BY command ORDER BY lastUsedAtMs DESC LIMIT :limit`

/** The history of commands: a table with one row for each command of each terminal. */
export class CommandHistory {
  private count: number | undefined

  constructor(private readonly database: () => Database) {}

  note(run: RunCommand, maxEntries: number): void {
    const { sql } = this.database()
    const added = sql
      .prepare(
        `INSERT INTO terminal_command
         VALUES (:runtimeKey, :command, :projectId, :cwd, 1, :lastUsedAtMs, :exitCode, :durationMs)
         ON CONFLICT DO UPDATE SET useCount = useCount + :uses, projectId = excluded.projectId, cwd = excluded.cwd,
           lastUsedAtMs = excluded.lastUsedAtMs, exitCode = excluded.exitCode, durationMs = excluded.durationMs
         RETURNING useCount`,
      )
      .pluck()
      .get(run)
    this.count ??= sql.prepare('SELECT count(*) FROM terminal_command').pluck().get() as number
    if (run.uses && added === 1) this.count++
    if (this.count <= maxEntries + ROOM) return
    sql
      .prepare(
        `DELETE FROM terminal_command WHERE (runtimeKey, command) IN
         (SELECT runtimeKey, command FROM terminal_command ORDER BY lastUsedAtMs DESC LIMIT -1 OFFSET ?)`,
      )
      .run(maxEntries)
    this.count = undefined
  }

  query(wanted: TerminalCommandHistoryQuery): TerminalCommandHistory {
    const { failedOnly, includeGlobal, limitPerTier, projectId, runtimeKey, text = '' } = wanted
    const { sql } = this.database()
    const limits = { text, failedOnly: Number(failedOnly === true), limit: limitPerTier }
    const read = (tier: 1 | 2 | 3, where: string, key?: string) =>
      sql
        .prepare(select(tier, where))
        .all({ ...limits, ...(key && { key }) }) as TerminalCommandHistoryEntry[]
    return {
      runtimeEntries: runtimeKey ? read(1, 'runtimeKey = :key', runtimeKey) : [],
      projectEntries: projectId ? read(2, 'projectId = :key', projectId) : [],
      globalEntries: includeGlobal ? read(3, 'true') : [],
    }
  }

  clear(scope: TerminalCommandHistoryScope): void {
    const { sql } = this.database()
    if (scope.kind === 'all') sql.prepare('DELETE FROM terminal_command').run()
    else if (scope.kind === 'project')
      sql.prepare('DELETE FROM terminal_command WHERE projectId = ?').run(scope.projectId)
    else sql.prepare('DELETE FROM terminal_command WHERE runtimeKey = ?').run(scope.runtimeKey)
    this.count = undefined
  }
}

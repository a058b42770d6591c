import { existsSync } from 'node:fs'
import { type FolderMoves, renameFolders } from '@shared/moved-folders.ts'
import { inRealFolder, toRealPath } from '@system/places.ts'
import { isAnswering, noteAnswering } from './answering-folders.ts'
import { copyTerminalOutput } from './terminals/terminal-records.ts'
import type { Database } from './storage/database.ts'

const [KIND, ID] = ['real-places', 'left'] as const
/** Columns with paths. What people's automations and extensions store is left as it is. */
const COLUMNS: readonly (readonly [table: string, column: string, which?: string])[] = [
  ...(['id', 'body'] as const).map(
    column => ['doc', column, "kind NOT GLOB 'extension*' AND kind NOT GLOB 'automation-[vr]*'"] as const,
  ),
  ['ai_thread', 'fields'],
  ['ai_patch', 'ops'],
  ['ai_file', 'path'],
  ['ai_summary', 'body'],
  ['task', 'body'],
  ['task_part', 'body'],
  ['terminal_command', 'cwd'],
  ['terminal_command', 'runtimeKey'],
  ['ai_usage', 'projectRoot'],
]

/** Lists the worktrees that Orvo has made, and those of the person's that a task, a thread or the list of folders to keep names. */
const WORKTREES = `
  SELECT id FROM doc WHERE kind IN ('worktree', 'gone-worktrees')
  UNION SELECT key FROM doc, json_each(body, '$.paths') WHERE doc.kind = 'disk' AND doc.id = 'keep'
  UNION SELECT substr(body ->> '$.envId', 4) FROM task WHERE body ->> '$.envId' GLOB 'wt:*'
  UNION SELECT body ->> '$.cwd' FROM ai_summary WHERE body ->> '$.projectRootPath' IS NOT NULL`

/** Replaces the paths of moved folders in all stored records. */
export function moveStoredFolders(
  { documents, sql }: Database,
  dataFolder: string,
  moves: FolderMoves,
): void {
  const rename = renameFolders(moves)
  sql.function('in_moved_folders', { deterministic: true }, (text: string | null) => text && rename(text))
  for (const key of sql.prepare("SELECT id FROM doc WHERE kind = 'terminal'").pluck().all() as string[])
    copyTerminalOutput(dataFolder, key, rename(key))
  for (const [table, column, which = 'true'] of COLUMNS)
    sql.exec(
      `UPDATE OR IGNORE ${table} SET ${column} = in_moved_folders(${column})
       WHERE ${which} AND ${column} IS NOT in_moved_folders(${column})`,
    )
  documents.forget()
}

/**
 * Replaces stored paths of projects and worktrees by their real ones. Earlier versions also stored paths through links, but paths
 * are compared by their real ones now. That happens once for each project, as soon as its folder can be reached, because a link in
 * the path may lead elsewhere later. Remove this file in January 2028, when everybody who has started Orvo within a year has real
 * paths.
 */
export async function adoptRealPlaces(database: Database, dataFolder: string): Promise<void> {
  const { documents, sql } = database
  const left = documents.get<string[]>(KIND, ID)
  if (left?.length === 0) return
  const read = (query: string) => sql.prepare(query).pluck().all() as string[]
  const projects =
    left ?? read("SELECT body ->> '$.path' FROM doc WHERE kind IN ('project', 'removed-project')")
  // Many threads work in the project's own folder, which is no worktree. An empty path would be found in all texts.
  const worktrees = left ? [] : read(WORKTREES).filter(path => path && !projects.includes(path))
  const places = [...projects, ...worktrees]
  await noteAnswering(places)
  const found = new Set(projects.filter(path => isAnswering(path) && existsSync(path)))
  const moves = new Map<string, string>()
  for (const path of found) moves.set(path, toRealPath(path))
  for (const path of worktrees) if (isAnswering(path)) moves.set(path, inRealFolder(path))
  for (const [from, to] of moves) if (from === to) moves.delete(from)
  database.transaction(() => {
    if (moves.size) moveStoredFolders(database, dataFolder, Object.fromEntries(moves))
    documents.put(
      KIND,
      ID,
      projects.filter(path => !found.has(path)),
    )
  })
}

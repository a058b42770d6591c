import type { Dirent } from 'node:fs'
import { readdir, stat } from 'node:fs/promises'
import { delimiter, join, resolve } from 'node:path'
import type { TerminalAutocompleteSuggestion } from '@shared/contract/terminal-prompt.ts'
import { expandHome } from '@system/places.ts'
import { escapesByBackslash } from '@system/shells.ts'
import type { BegunName } from '@shared/terminals/composer/shell-line.ts'

const PROGRAMS_MS = 60_000
const MAX_LINKS = 200

/** How long suggestions wait for a folder. One on another machine may take long to answer. */
const PATIENCE_MS = 500
const reading = new Map<string, Promise<Dirent[]>>()
function readFolder(path: string): Promise<Dirent[]> {
  let entries = reading.get(path)
  if (!entries) {
    entries = readdir(path, { withFileTypes: true })
      .catch((): Dirent[] => [])
      .finally(() => reading.delete(path))
    reading.set(path, entries)
  }
  return entries
}
export async function orNothing<T>(found: Promise<T[]>, patienceMs = PATIENCE_MS): Promise<T[]> {
  let timer: NodeJS.Timeout | undefined
  const late = new Promise<T[]>(resolve => (timer = setTimeout(resolve, patienceMs, [])))
  return await Promise.race([found, late]).finally(() => clearTimeout(timer))
}

/** Escapes a file's name for the shell. `quote` is the quotation mark in which it will stand, if any. */
export function escapeName(name: string, quote: string): string {
  if (quote) return quote === '"' ? name.replace(/["$`\\]/g, '\\$&') : name.replaceAll("'", "'\\''")
  return name.replace(/[^\p{L}\p{N}_./~:@%+=,-]/gu, '\\$&')
}

async function isFolder(path: string, entry: Dirent): Promise<boolean> {
  if (!entry.isSymbolicLink()) return entry.isDirectory()
  return await stat(join(path, entry.name)).then(
    found => found.isDirectory(),
    () => false,
  )
}

interface FileNameOptions {
  /** The end of the typed name. The suggestion replaces it. */
  word: string
  onlyFolders: boolean
  limit: number
}
/** Suggests files whose names begin as typed. Folders end with a slash. */
export const completeFileName = (cwd: string, name: BegunName, options: FileNameOptions) =>
  orNothing(findFileNames(cwd, name, options))

async function findFileNames(
  cwd: string,
  { text, quote }: BegunName,
  { word, onlyFolders, limit }: FileNameOptions,
): Promise<TerminalAutocompleteSuggestion[]> {
  const cut = text.lastIndexOf('/') + 1
  const [folder, begun] = [text.slice(0, cut), text.slice(cut)]
  const replacedFolder = word.slice(0, word.lastIndexOf('/') + 1)
  /** The typed part of the file's name that stands before `word` and isn't replaced. */
  const kept = replacedFolder ? '' : begun.slice(0, begun.length - word.length)
  const path = resolve(cwd, expandHome(folder) || '.')
  const wanted = begun.toLowerCase()
  const canBeWritten = (name: string) => escapesByBackslash || quote || escapeName(name, '') === name
  const fits = ({ name }: Dirent) =>
    canBeWritten(name) &&
    name.toLowerCase().startsWith(wanted) &&
    name.startsWith(kept) &&
    (begun.startsWith('.') || !name.startsWith('.'))
  const entries = (await readFolder(path))
    .filter(fits)
    .toSorted(
      (a, b) =>
        Number(b.name.startsWith(begun)) - Number(a.name.startsWith(begun)) || (a.name < b.name ? -1 : 1),
    )
    .slice(0, onlyFolders ? MAX_LINKS * 10 : limit)
  const found = await Promise.all(
    entries.map(async (entry): Promise<TerminalAutocompleteSuggestion | null> => {
      const value = `${replacedFolder}${escapeName(entry.name.slice(kept.length), quote)}`
      if (await isFolder(path, entry))
        return { value: `${value}/`, label: `${entry.name}/`, source: 'file', fileKind: 'directory' }
      return onlyFolders ? null : { value, label: entry.name, source: 'file' }
    }),
  )
  return found.filter(one => one !== null).slice(0, limit)
}

let programs: { path: string; at: number; names: Promise<string[]> } | undefined
export const listPrograms = (): Promise<string[]> => orNothing(readPrograms())
function readPrograms(): Promise<string[]> {
  const path = process.env.PATH ?? ''
  if (programs?.path === path && performance.now() - programs.at < PROGRAMS_MS) return programs.names
  const names = Promise.all(path.split(delimiter).filter(Boolean).map(readFolder)).then(folders => [
    ...new Set(
      folders
        .flat()
        .filter(entry => !entry.isDirectory())
        .flatMap(({ name }) => {
          if (process.platform !== 'win32') return name
          return /^(.+)\.(?:exe|cmd|bat)$/i.exec(name)?.[1] ?? []
        }),
    ),
  ])
  programs = { path, at: performance.now(), names }
  return names
}

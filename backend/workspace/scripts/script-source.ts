import { quoteWord } from '@system/shells.ts'

/** A folder that holds a known file, with the names of everything in it. */
export interface SourceFolder {
  path: string
  /** Relative to the project, with "/" between names; empty for the project's own folder. */
  relative: string
  names: ReadonlySet<string>
  /** The nearest such folder above. */
  above: SourceFolder | null
  /** What a folder below holds; nothing when it isn't there. */
  list(below: string): Promise<string[]>
}
export interface FoundScript {
  name: string
  command: string
  /** The script's own text, where the command only names it. */
  content?: string
}
export interface FoundScripts {
  /** What the files themselves call this package. */
  label?: string
  packageManager?: string
  scripts: FoundScript[]
}

/** One kind of file that defines scripts. */
export interface ScriptSource {
  /** The page has pictures for "node", "cargo" and "make". */
  type: string
  /** Names of the file; the first that is there counts. */
  files: readonly (string | RegExp)[]
  read(text: string, folder: SourceFolder): FoundScripts | null | Promise<FoundScripts | null>
}

/** One script for each name, run by `runner` and the name. */
export function namedScripts(runner: string, names: Iterable<string>): FoundScript[] {
  // A name that begins like an option has to be told from one.
  const word = (name: string) => (name.startsWith('-') ? `-- ${quoteWord(name)}` : quoteWord(name))
  return [...names].map(name => ({ name, command: `${runner} ${word(name)}` }))
}

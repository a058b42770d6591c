import { quoteWord } from '@system/shells.ts'

/** A folder that contains a known file, with the names of all entries. */
export interface SourceFolder {
  path: string
  /** Relative to the project, with "/" as separator; empty for the project's own folder. */
  relative: string
  names: ReadonlySet<string>
  /** The nearest folder above that also contains a known file. */
  above: SourceFolder | null
  /** The names in a subfolder; empty if it doesn't exist. */
  list(below: string): Promise<string[]>
}
export interface FoundScript {
  name: string
  command: string
  /** The script's text, where the command only contains its name. */
  content?: string
}
export interface FoundScripts {
  /** The package's name in its files. */
  label?: string
  packageManager?: string
  scripts: FoundScript[]
}

export interface ScriptSource {
  /** The page has icons for "node", "cargo" and "make". */
  type: string
  /** Possible file names. The first existing one is used. */
  files: readonly (string | RegExp)[]
  read(text: string, folder: SourceFolder): FoundScripts | null | Promise<FoundScripts | null>
}

/** Scripts whose command is `runner` and their name. */
export function namedScripts(runner: string, names: Iterable<string>): FoundScript[] {
  // A name that begins with "-" would be read as an option.
  const word = (name: string) => (name.startsWith('-') ? `-- ${quoteWord(name)}` : quoteWord(name))
  return [...names].map(name => ({ name, command: `${runner} ${word(name)}` }))
}

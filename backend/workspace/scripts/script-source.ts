import { quoteWord } from '@system/shells.ts'

/** A folder that contains a file with scripts, and the names of everything in it. */
export interface SourceFolder {
  path: string
  /** Path relative to the project, with "/" between names. Empty for the project's own folder. */
  relative: string
  names: ReadonlySet<string>
  /** The nearest folder above this one that also has a source of scripts, such as a `package.json`. */
  above: SourceFolder | null
  /** Returns the names in a subfolder. Empty if the subfolder doesn't exist. */
  list(below: string): Promise<string[]>
}
export interface FoundScript {
  name: string
  command: string
  /** The text of the script, if the command only contains its name. */
  content?: string
}
export interface FoundScripts {
  /** The name that the package has in its own files. */
  label?: string
  packageManager?: string
  scripts: FoundScript[]
}

export interface ScriptSource {
  /** Kind of the scripts. The page has icons for "node", "cargo" and "make". */
  type: string
  /** Names that the file may have. The first one that exists is used. */
  files: readonly (string | RegExp)[]
  read(text: string, folder: SourceFolder): FoundScripts | null | Promise<FoundScripts | null>
}

/** Returns scripts that are run by a command (`runner`) followed by their name. */
export function namedScripts(runner: string, names: Iterable<string>): FoundScript[] {
  // If a name begins with "-", the program would take it for an option. "--" prevents that.
  const word = (name: string) => (name.startsWith('-') ? `-- ${quoteWord(name)}` : quoteWord(name))
  return [...names].map(name => ({ name, command: `${runner} ${word(name)}` }))
}

import type { ScriptGroup } from '@shared/contract/workspace.ts'

/** A folder that holds a known file, with the names of everything in it. */
export interface SourceFolder {
  path: string
  /** Relative to the project; empty for the project's own folder. */
  relative: string
  names: ReadonlySet<string>
}
export interface FoundScript {
  name: string
  command: string
  /** The script's own text, where the command only names it. */
  content?: string
}
export interface FoundScripts {
  label?: string
  packageManager?: string
  scripts: FoundScript[]
}

/** One kind of file that defines scripts. */
export interface ScriptSource {
  type: ScriptGroup['sourceType']
  files: readonly string[]
  read(text: string, folder: SourceFolder): FoundScripts | null
}

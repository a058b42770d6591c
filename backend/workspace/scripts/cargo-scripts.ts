/*
 * Turns a `Cargo.toml` into scripts. The package name becomes the label and also the name of the
 * program in `src/main.rs`. One program gets a plain `cargo run`, while several get a `run` script
 * each.
 */
import type { TomlTable } from 'smol-toml'
import { nameIn, readToml, tableAt } from './read-toml.ts'
import { namedScripts, type ScriptSource, type SourceFolder } from './script-source.ts'

/** Finds the programs of a Rust package. Some are named in its manifest, and others are found in the usual places. */
async function findPrograms(
  named: string[],
  own: string | undefined,
  folder: SourceFolder,
): Promise<string[]> {
  // A manifest without a package name, such as one for a workspace alone, gets no run scripts.
  if (own === undefined) return []
  const [sources, more] = await Promise.all([folder.list('src'), folder.list('src/bin')])
  const main = sources.includes('main.rs') && named.length === 0 ? [own] : []
  // The set is needed because a program named in the manifest often also lies in `src/bin`, where
  // `tool.rs` and a folder `tool` both give `tool`.
  return [...new Set([...main, ...named, ...more.map(name => name.replace(/\.rs$/, ''))])]
}

export const cargoScripts: ScriptSource = {
  type: 'cargo',
  files: ['Cargo.toml'],
  async read(text, folder) {
    const file = readToml(text)
    const label = nameIn(tableAt(file, 'package'))
    const { bin } = file
    const named = Array.isArray(bin) ? bin.flatMap(program => nameIn(program as TomlTable) ?? []) : []
    const programs = await findPrograms(named, label, folder)
    const runs =
      programs.length === 1
        ? [{ name: 'run', command: 'cargo run' }]
        : namedScripts('cargo run --bin', programs).map(run => ({ ...run, name: `run ${run.name}` }))
    return {
      label,
      packageManager: 'cargo',
      scripts: [...runs, ...namedScripts('cargo', ['build', 'test', 'check'])],
    }
  },
}

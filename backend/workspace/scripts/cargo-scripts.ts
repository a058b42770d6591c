import type { ScriptSource } from './script-source.ts'

function tomlName(table: string): string | undefined {
  return /^\s*name\s*=\s*["']([^"']+)["']/m.exec(table)?.[1]
}

export const cargoScripts: ScriptSource = {
  type: 'cargo',
  files: ['Cargo.toml'],
  read(text) {
    const tables = [...text.matchAll(/^\s*(\[\[?[^\]]+\]\]?)([^]*?)(?=^\s*\[|(?![^]))/gm)]
    const table = (head: string) => tables.filter(([, found]) => found === head).map(([, , body]) => body!)
    const label = tomlName(table('[package]')[0] ?? '')
    const programs = table('[[bin]]').flatMap(body => tomlName(body) ?? [])
    const runs =
      programs.length > 0
        ? programs.map(name => ({ name: `run ${name}`, command: `cargo run --bin ${name}` }))
        : label && !table('[lib]').length
          ? [{ name: 'run', command: 'cargo run' }]
          : []
    const common = ['build', 'test', 'check'].map(name => ({ name, command: `cargo ${name}` }))
    return { label, packageManager: 'cargo', scripts: [...runs, ...common] }
  },
}

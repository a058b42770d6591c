/*
 * Lists the scripts of a `package.json` with the package manager that should run them. If neither
 * the manifest nor a lock file tells which one, the commands use npm, but `packageManager` stays
 * undefined.
 */
import { namedScripts, type ScriptSource, type SourceFolder } from './script-source.ts'

const LOCK_FILES: [string, string][] = [
  ['pnpm-lock.yaml', 'pnpm'],
  ['yarn.lock', 'yarn'],
  ['bun.lock', 'bun'],
  ['bun.lockb', 'bun'],
  ['package-lock.json', 'npm'],
]
export const NODE_LOCK_FILES: readonly string[] = LOCK_FILES.map(([file]) => file)

/** Returns the package manager that the manifest names, or the one to which the nearest lock file belongs. */
function findPackageManager(wanted: unknown, folder: SourceFolder): string | undefined {
  const [, named] = /^(npm|pnpm|yarn|bun)@/.exec(typeof wanted === 'string' ? wanted : '') ?? []
  if (named) return named
  // Packages of a workspace often have no lock file of their own, so the folders above are
  // searched too. If one folder has several, the order of `LOCK_FILES` decides.
  for (let place: SourceFolder | null = folder; place; place = place.above) {
    const { names } = place
    const lock = LOCK_FILES.find(([file]) => names.has(file))
    if (lock) return lock[1]
  }
  return undefined
}

interface Manifest {
  name?: unknown
  scripts?: unknown
  packageManager?: unknown
}

export const nodeScripts: ScriptSource = {
  type: 'node',
  files: ['package.json'],
  read(text, folder) {
    const manifest = (JSON.parse(text) ?? {}) as Manifest
    // Entries that aren't text are dropped before the names are taken, because each script later
    // gets its content by its index in this list.
    const contents = Object.entries((manifest.scripts ?? {}) as Record<string, unknown>).filter(
      (entry): entry is [string, string] => typeof entry[1] === 'string',
    )
    const packageManager = findPackageManager(manifest.packageManager, folder)
    const names = contents.map(([name]) => name)
    return {
      label: typeof manifest.name === 'string' ? manifest.name : undefined,
      packageManager,
      scripts: namedScripts(`${packageManager ?? 'npm'} run`, names).map((script, index) => ({
        ...script,
        content: contents[index]![1],
      })),
    }
  },
}

import type { ScriptSource, SourceFolder } from './script-source.ts'

const LOCK_FILES: [string, string][] = [
  ['pnpm-lock.yaml', 'pnpm'],
  ['yarn.lock', 'yarn'],
  ['bun.lock', 'bun'],
  ['bun.lockb', 'bun'],
  ['package-lock.json', 'npm'],
]

/** The package manager that the manifest or a lock file names. */
export function findPackageManager(
  manifest: { packageManager?: unknown },
  folder: SourceFolder,
): string | null {
  const wanted = typeof manifest.packageManager === 'string' ? manifest.packageManager : ''
  const [, named] = /^(npm|pnpm|yarn|bun)@/.exec(wanted) ?? []
  return named ?? LOCK_FILES.find(([file]) => folder.names.has(file))?.[1] ?? null
}

export const nodeScripts: ScriptSource = {
  type: 'node',
  files: ['package.json'],
  read(text, folder) {
    const manifest = JSON.parse(text) as {
      name?: unknown
      scripts?: unknown
      packageManager?: unknown
    } | null
    const scripts = Object.entries((manifest?.scripts ?? {}) as Record<string, unknown>)
    const packageManager = findPackageManager(manifest ?? {}, folder) ?? undefined
    return {
      label: typeof manifest?.name === 'string' ? manifest.name : undefined,
      packageManager,
      scripts: scripts
        .filter((entry): entry is [string, string] => typeof entry[1] === 'string')
        .map(([name, content]) => ({
          name,
          command: `${packageManager ?? 'npm'} run ${quote(name)}`,
          content,
        })),
    }
  },
}

/** A name as one word of a command line. */
function quote(name: string): string {
  return /^[\w:./@-]+$/.test(name) ? name : `'${name.replaceAll("'", `'\\''`)}'`
}

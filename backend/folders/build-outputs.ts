import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import type { DiskEcosystem } from '@shared/contract/disk-space.ts'
import type { ProjectBuildFolderKind } from '@shared/disk-space/project-build-folders.ts'
import { matchesPattern } from './matches-pattern.ts'

interface Output {
  ecosystem: DiskEcosystem
  names: Readonly<Record<string, ProjectBuildFolderKind>>
  /** Files of which one has to be beside the folder, because people keep data in ignored folders, too. */
  marks: readonly string[]
}
const OUTPUTS: readonly Output[] = [
  { ecosystem: 'cargo', names: { target: 'cargoTarget' }, marks: ['Cargo.toml', 'CACHEDIR.TAG'] },
  { ecosystem: 'node', names: { node_modules: 'nodeModules' }, marks: ['package.json'] },
  {
    ecosystem: 'web',
    names: {
      '.nuxt': 'nuxt',
      '.output': 'nitro',
      '.next': 'next',
      '.turbo': 'turbo',
      '.parcel-cache': 'parcel',
      '.vite': 'vite',
      dist: 'dist',
    },
    marks: ['package.json'],
  },
  {
    ecosystem: 'python',
    names: { '.venv': 'pythonVenv', __pycache__: 'pythonCache', '.pytest_cache': 'pythonCache' },
    marks: ['pyproject.toml'],
  },
  {
    ecosystem: 'jvm',
    names: { build: 'build', '.gradle': 'gradle', target: 'build' },
    marks: ['build.gradle', 'build.gradle.kts', 'pom.xml'],
  },
]

export interface FoundOutput {
  ecosystem: DiskEcosystem
  /** Kind of the folder. Null if it is only known by the person's own patterns. */
  folderKind: ProjectBuildFolderKind | null
}
/** Finds out which kind of build output a folder is, by its name and the files beside it. Null if it is none. */
export function findOutputKind(name: string, beside: ReadonlySet<string>): FoundOutput | null {
  const found = OUTPUTS.find(
    ({ names, marks }) => Object.hasOwn(names, name) && marks.some(mark => beside.has(mark)),
  )
  return found ? { ecosystem: found.ecosystem, folderKind: found.names[name]! } : null
}
/** The first line of the file `CACHEDIR.TAG`, by which many tools mark the caches that they fill again by themselves. */
const CACHE_TAG = 'Signature: 8a477f597d28d172789f06886806bc55'
const startsWith = (file: string, text: string): boolean =>
  existsSync(file) && readFileSync(file, 'latin1').startsWith(text)
/** Files that describe a project, beside which its tests write their coverage. */
const MANIFESTS = ['package.json', 'pyproject.toml', 'setup.py', 'go.mod', 'Cargo.toml', 'composer.json']

/** Tells if a project has a script that builds it. Without one, people may keep files of their own in folders like `dist`. */
function hasBuildScript(folder: string): boolean {
  try {
    const { scripts } = JSON.parse(readFileSync(join(folder, 'package.json'), 'utf8')) as {
      scripts?: { build?: unknown }
    }
    return typeof scripts?.build === 'string'
  } catch {
    return false
  }
}
/** Tells if a folder says by itself that it is a cache, or has installed packages. */
export const isMarkedCache = (folder: string): boolean =>
  basename(folder) === '__pycache__' ||
  existsSync(join(folder, 'pyvenv.cfg')) ||
  startsWith(join(folder, 'CACHEDIR.TAG'), CACHE_TAG)
/** Tells by a folder's name, and by the project around it, if builds or tests write it. */
export function isWrittenByTools(folder: string): boolean {
  const [name, parent] = [basename(folder), dirname(folder)]
  const beside = new Set(readdirSync(parent))
  if (name === 'coverage') return MANIFESTS.some(file => beside.has(file))
  if (name === 'dist' || name === 'build')
    if (['pyproject.toml', 'setup.py'].some(file => beside.has(file)) || hasBuildScript(parent)) return true
  const kind = findOutputKind(name, beside)?.folderKind
  return kind !== undefined && kind !== 'dist'
}

/** Tells if the person's own patterns call a folder build output. The patterns are relative to the checkout. */
export const isCustomOutput = (relativePath: string, patterns: readonly string[]): boolean =>
  patterns.some(
    pattern => pattern.trim() !== '' && matchesPattern(relativePath, pattern.replace(/[/\\]+$/, '')),
  )

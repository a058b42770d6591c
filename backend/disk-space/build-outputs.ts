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
/** Tells if the person's own patterns call a folder build output. The patterns are relative to the checkout. */
export const isCustomOutput = (relativePath: string, patterns: readonly string[]): boolean =>
  patterns.some(pattern => pattern.trim() !== '' && matchesPattern(relativePath, pattern.replace(/\/+$/, '')))

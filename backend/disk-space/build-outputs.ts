import type { DiskEcosystem } from '@shared/contract/disk-space.ts'

interface Output {
  ecosystem: DiskEcosystem
  names: readonly string[]
  /** One of them stands beside it: people keep data in ignored folders, too. */
  marks: readonly string[]
}
const OUTPUTS: readonly Output[] = [
  { ecosystem: 'cargo', names: ['target'], marks: ['Cargo.toml'] },
  { ecosystem: 'node', names: ['node_modules'], marks: ['package.json'] },
  { ecosystem: 'web', names: ['.nuxt', '.output', '.next', 'dist'], marks: ['package.json'] },
  { ecosystem: 'python', names: ['.venv', '__pycache__', '.pytest_cache'], marks: ['pyproject.toml'] },
  {
    ecosystem: 'jvm',
    names: ['build', '.gradle', 'target'],
    marks: ['build.gradle', 'build.gradle.kts', 'pom.xml'],
  },
]

/** Whose output a folder is by its name and what stands beside it; null for what no build is known to make. */
export function ecosystemOf(name: string, beside: ReadonlySet<string>): DiskEcosystem | null {
  const found = OUTPUTS.find(
    ({ names, marks }) => names.includes(name) && marks.some(mark => beside.has(mark)),
  )
  return found?.ecosystem ?? null
}

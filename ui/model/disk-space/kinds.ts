import type { DiskEcosystem, DiskItem, DiskOutsideKind, DiskWorktree } from '@shared/contract/disk-space.ts'

/** The label and colour of each kind of build output, in the order of the groups. */
export const diskSpaceKindStyles: Readonly<Record<DiskEcosystem, { label: string; color: string }>> = {
  cargo: { label: 'Cargo target', color: 'var(--color-orange-500)' },
  worktree: { label: 'Finished worktree', color: 'var(--color-violet-500)' },
  node: { label: 'node_modules', color: 'var(--color-emerald-500)' },
  web: { label: 'Nuxt / Vite output', color: 'var(--color-teal-400)' },
  python: { label: 'Python venv', color: 'var(--color-sky-500)' },
  jvm: { label: 'Gradle', color: 'var(--color-rose-500)' },
  custom: { label: 'Custom output', color: 'var(--color-amber-400)' },
}
/** The item's label. The label of its kind says "Finished", which would be wrong for an unfinished worktree. */
export const diskItemLabel = ({ ecosystem }: DiskItem, { lifecycle }: DiskWorktree): string =>
  ecosystem === 'worktree' && lifecycle.kind !== 'finished'
    ? 'Worktree'
    : diskSpaceKindStyles[ecosystem].label
export const diskEcosystemKeys = Object.keys(diskSpaceKindStyles) as DiskEcosystem[]

export const diskOutsideKindLabels: Readonly<Record<DiskOutsideKind, string>> = {
  containers: 'Container build cache',
  pnpm: 'pnpm store',
  cargo: 'Cargo registry',
  docker: 'Docker',
  podman: 'Podman',
  userCache: 'Cache',
  mbx: 'mbx (collects itself)',
}
export const isContainerKind = (kind: DiskOutsideKind): boolean =>
  kind === 'docker' || kind === 'podman' || kind === 'containers'

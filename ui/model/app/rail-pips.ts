const RAIL_PIP_KINDS = ['input', 'folder', 'checks', 'running', 'info'] as const
export type RailPipKind = (typeof RAIL_PIP_KINDS)[number]

export function railPipKindsOf(flags: Readonly<Partial<Record<RailPipKind, boolean>>>): RailPipKind[] {
  return RAIL_PIP_KINDS.filter(kind => flags[kind])
}

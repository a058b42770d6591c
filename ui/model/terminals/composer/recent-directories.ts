import type { TerminalBlock } from '@shared/contract/terminals.ts'

const LISTED = 8

/** The folders of the latest commands, without the current one. */
export function listRecentBlockDirectories(
  blocks: readonly Pick<TerminalBlock, 'cwd'>[],
  current: string,
): string[] {
  const folders = new Set(blocks.map(({ cwd }) => cwd).toReversed())
  return [...folders].filter(folder => folder && folder !== current).slice(0, LISTED)
}

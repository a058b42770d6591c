import type { TerminalBlock } from '@shared/contract/terminals.ts'

const LISTED = 8

/** Where the last commands ran, the newest first, without the folder that the shell is in. */
export function listRecentBlockDirectories(
  blocks: readonly Pick<TerminalBlock, 'cwd'>[],
  current: string,
  limit = LISTED,
): string[] {
  const folders = new Set(blocks.map(({ cwd }) => cwd).toReversed())
  return [...folders].filter(folder => folder && folder !== current).slice(0, limit)
}

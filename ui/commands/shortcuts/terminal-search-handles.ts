import { createKeyedRegistry } from './registries.ts'

/** Each answers whether there was anything to do. */
export interface TerminalSearchHandle {
  open: () => boolean
  findNext: () => boolean
  findPrevious: () => boolean
  toggleCaseSensitive: () => boolean
  toggleWholeWord: () => boolean
}
/** By pane. A second search in the same pane, such as that of its blocks, goes first. */
export const useTerminalSearchPanes = createKeyedRegistry<TerminalSearchHandle>()

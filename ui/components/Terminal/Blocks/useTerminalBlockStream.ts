import type { UnfinishedLine } from '@shared/contract/terminals.ts'
import { type Ref, ref, shallowRef } from 'vue'
import type { HeldTerminalBlock } from '@/model/terminals/blocks/held-block.ts'

/** The commands of one shell, as they run. */
export interface TerminalBlockStream {
  /** Oldest first; a fresh list with each change. One with an empty `command` holds what was printed without one. */
  blocks: Readonly<Ref<readonly HeldTerminalBlock[]>>
  /** The shell tells of its commands. Before it does, the terminal is a plain one. */
  sawMarks: Readonly<Ref<boolean>>
  /** The shell waits for a command. */
  atPrompt: Readonly<Ref<boolean>>
  bracketedPaste: () => boolean
  /** The last line that the shell wanted to go on with, once it is taken back: to be finished in the composer. */
  unfinished: Readonly<Ref<UnfinishedLine | null>>
  /** What a command has printed, as plain text. */
  readText: (block: HeldTerminalBlock) => Promise<string>
}

export function useTerminalBlockStream(): TerminalBlockStream {
  return {
    blocks: shallowRef([]),
    sawMarks: ref(false),
    atPrompt: ref(false),
    bracketedPaste: () => false,
    unfinished: shallowRef(null),
    readText: () => Promise.resolve(''),
  }
}

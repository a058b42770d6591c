/*
 * Copies, reruns, sends and folds the command blocks of a terminal. Menu entries pass through
 * `run` to the same functions that are returned for direct use. Copying and sending are
 * asynchronous, so they run under `attempt`, which hands their failures to `onError`. Sending
 * needs a pane scope, and `canSend` tells beforehand whether there is one.
 */
import type { DropdownMenuItem } from '@nuxt/ui'
import type { ContextLocator } from '@shared/ai/prompt-records.ts'
import { refAutoReset } from '@vueuse/core'
import type { Ref } from 'vue'
import { getBindingRuntimeKey } from '@shared/workspace/runtime-keys.ts'
import { useMenuItems } from '@/components/Common/Keyboard/useMenuItems.ts'
import { usePaneScope } from '@/components/Common/Panes/pane-scope.ts'
import { createPaneContext } from '@/model/ai/prompt/pane-contexts.ts'
import type { HeldTerminalBlock } from '@/model/terminals/blocks/held-block.ts'
import {
  buildBlockMenuItems,
  type CommandBlockAction,
  type CopiedPart,
  textOfCommand,
} from '@/model/terminals/command-block-menu.ts'
import { copyText } from '@/platform/clipboard.ts'
import { useToastQueue } from '@/platform/toast-queue.ts'
import { useContextRouting } from '@/store/workspace/routing/context-routing.ts'
import type { BlocksViewModel } from './useBlocksViewModel.ts'

const COPIED_MS = 1500

interface BlockActionOptions {
  model: BlocksViewModel
  writeInput: (data: string) => void
  /** Whether the shell is waiting for a command and the command line is empty. */
  canRerun: () => boolean
  focusTerminal: () => void
  onError: (error: unknown) => void
}
export interface BlockActions {
  copiedId: Readonly<Ref<string | null>>
  canSend: boolean
  copy: (block: HeldTerminalBlock, part: CopiedPart) => void
  /** Runs the block's command again. Without `submits`, only inserts it for editing. */
  rerun: (block: HeldTerminalBlock, submits: boolean) => void
  send: (block: HeldTerminalBlock) => void
  menuAt: (target: Element | null) => DropdownMenuItem[][]
}

export function useBlockActions({
  model,
  writeInput,
  onError,
  ...options
}: BlockActionOptions): BlockActions {
  const scope = usePaneScope()
  const toMenuItems = useMenuItems()
  // Callers don't wait for the work, so a rejection must be caught here or it would go unhandled.
  const attempt = (work: () => Promise<unknown>) => void work().catch(onError)
  // Joins the block's own conditions with the state of the shell: a block needs a command, must
  // not be running, and the shell must be ready for input.
  const canRerun = ({ command, status }: HeldTerminalBlock) =>
    command !== '' && status !== 'running' && options.canRerun()

  async function textOf(block: HeldTerminalBlock, part: CopiedPart): Promise<string> {
    // Reads the output only if the part includes it, so copying a command doesn't touch the
    // output.
    return textOfCommand(block.command, part === 'command' ? '' : await model.readOutput(block), part)
  }
  // Goes back to null by itself 1500 ms after it was last set, which ends the mark on the copied
  // block.
  const copiedId = refAutoReset<string | null>(null, COPIED_MS)
  const copy = (block: HeldTerminalBlock, part: CopiedPart) =>
    attempt(async () => {
      // A copy that didn't succeed sets no mark and shows no message.
      if (!(await copyText(await textOf(block, part)))) return
      if (part === 'output') copiedId.value = block.id
      // Only output can have lost its beginning, so copying just the command needs no notice.
      if (part === 'command' || !(await model.freezeRows(block)).isCut) return
      const description = 'Its beginning isn’t kept any more.'
      useToastQueue().add({ title: 'Copied the end of a long output', description, icon: 'i-lucide-copy' })
    })
  function rerun(block: HeldTerminalBlock, submits: boolean): void {
    // Checked again on running, because the shell may have become busy since the menu was built.
    if (!canRerun(block)) return
    // The carriage return is what Enter sends, so the shell runs the command. Without it, the text
    // waits on the command line.
    writeInput(submits ? `${block.command}\r` : block.command)
    // If the button kept the focus, the next Enter would press it again.
    options.focusTerminal()
  }
  const send = (block: HeldTerminalBlock) =>
    attempt(async () => {
      if (!scope) return
      const text = await textOf(block, 'both')
      const { paneId, tabId } = scope
      // Covers the block's whole rows, ending at column 0 of the row after the last: a block of 5
      // rows runs from row 0 to `endRow` 5.
      const locator: ContextLocator = {
        kind: 'terminal',
        runtimeKey: getBindingRuntimeKey(scope.pane.binding, paneId),
        sourceLabel: block.command,
        startRow: 0,
        startCol: 0,
        endRow: model.rowCountOf(block),
        endCol: 0,
        endOffset: null,
      }
      const origin = { tabId, paneId, cwd: block.cwd, paneLabel: block.command }
      const context = createPaneContext(text, locator, origin)
      await useContextRouting().routeContext(context, { clearSourceSelection: false })
    })

  // The last branch takes every remaining type as unfolding all blocks, so a new action type needs
  // its own branch before it.
  function run(block: HeldTerminalBlock, action: CommandBlockAction): void {
    if (action.type === 'copy') copy(block, action.what)
    else if (action.type === 'rerun') rerun(block, action.submits)
    else if (action.type === 'send') send(block)
    else if (action.type === 'fold') model.toggleFold(block.id)
    else if (action.type === 'foldOthers') model.foldOthers(block.id)
    else model.unfoldAll()
  }
  return {
    copiedId,
    canSend: scope !== null,
    copy,
    rerun,
    send,
    // Looks for the nearest block header at or above the target. Without a header, or with an id
    // that matches no block, the menu is empty.
    menuAt(target) {
      const header = target?.closest<HTMLElement>('[data-block-header]')
      const block = header && model.blockById(header.dataset.blockId ?? '')
      if (!block) return []
      const fold = {
        folded: model.foldedIds.value.has(block.id),
        anyFolded: model.foldedIds.value.size > 0,
        hasOutput: model.rowCountOf(block) > 0,
      }
      const state = { canRerun: canRerun(block), running: block.status === 'running', fold }
      return toMenuItems(buildBlockMenuItems(state), action => run(block, action))
    },
  }
}

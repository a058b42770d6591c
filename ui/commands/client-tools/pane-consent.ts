import type { ClientToolConfirmation } from '@shared/contract/assistant.ts'
import { getBindingRuntimeKey } from '@shared/workspace/runtime-keys.ts'
import type { Fields } from '@/model/ai/tool-values.ts'
import { confirmationDetails, withTechnicalInput } from '@/model/assistant/client-tool.ts'
import { findPaneNode } from '@/model/workspace/tabs/tab-lookup.ts'
import type { Velmora } from '@/store/useVelmora.ts'
import type { ClientToolContext } from '@/store/assistant/client-tool-context.ts'
import { isRunning, type PaneOfTab } from './shared.ts'

interface ToolAction {
  /** First word of the question's title, such as "Stop". */
  verb: string
  /** Returns the text that explains the effect. `running` has the titles of panes in which something runs. */
  effect: (running: readonly string[]) => string
}
/** A pane as the person saw it in the question. If it shows or runs something else by now, nothing is done. */
interface AgreedPane {
  pane: PaneOfTab
  key: string | null
  command: string | null
}

const keyOf = ({ binding, paneId }: PaneOfTab) => getBindingRuntimeKey(binding, paneId)

/** Returns the command that runs in a pane; null for a shell, which only waits for one. */
export function commandOf({ getScriptById }: Velmora, { binding }: PaneOfTab): string | null {
  if (binding?.kind === 'customScript') return binding.command
  if (binding?.kind !== 'script') return null
  const script = getScriptById(binding.scriptId)
  return script?.scriptContent ?? script?.command ?? null
}

const titleOf = (runner: Velmora, { binding, paneId }: PaneOfTab) =>
  (!paneId && binding?.kind === 'script' && runner.getScriptById(binding.scriptId)?.label) ||
  runner.getPaneTitle(paneId)

/** Creates a question that lists all panes on which a tool will act. Afterwards, the tool may only act on these. */
export function confirmPanes(
  runner: Velmora,
  input: Fields,
  panes: readonly PaneOfTab[],
  { effect, verb }: ToolAction,
): ClientToolConfirmation {
  const titles = panes.map(pane => titleOf(runner, pane))
  const running = titles.filter((_, index) => isRunning(runner, panes[index]!))
  const [pane] = panes
  const command = pane && commandOf(runner, pane)
  const project = pane && runner.getProjectForBinding(pane.binding)
  const folder = pane?.binding && 'envId' in pane.binding && pane.binding.envId
  const details =
    panes.length === 1
      ? confirmationDetails(
          command ? { label: 'Command', value: command } : null,
          project && { label: 'Project', value: project.name },
          folder ? { label: 'Environment', value: folder.replace(/^wt:/, '') } : null,
          !!pane!.tabId && { label: 'Tab', value: runner.getTabLabel(pane!.tabId) ?? pane!.tabId },
          { label: 'Now', value: running.length ? 'Running' : 'Not running' },
        )
      : panes.map((one, index) => ({
          label: isRunning(runner, one) ? 'Running' : 'Pane',
          value: [titles[index], runner.getProjectForBinding(one.binding)?.name, commandOf(runner, one)]
            .filter(Boolean)
            .join(' · '),
        }))
  const agreed: AgreedPane[] = panes.map(one => ({
    pane: one,
    key: keyOf(one),
    command: commandOf(runner, one),
  }))
  return withTechnicalInput(
    {
      title: panes.length === 1 ? `${verb} "${titles[0]}"?` : `${verb} ${panes.length} panes?`,
      summary: effect(running),
      details,
      precondition: { panes: agreed },
    },
    input,
  )
}

/** Returns the panes that the person has confirmed. Throws if one shows something else by now. Null if there was no question. */
export function confirmedPanes({ confirmation, runner }: ClientToolContext): PaneOfTab[] | null {
  const agreed = confirmation?.precondition?.panes as AgreedPane[] | undefined
  if (!agreed) return null
  return agreed.map(({ command, key, pane: shown }) => {
    const { paneId } = shown
    const found = findPaneNode(runner.state, paneId)
    const pane = found ? { tabId: found.tab.id, paneId, binding: found.leaf.binding } : !paneId && shown
    if (!pane || keyOf(pane) !== key || commandOf(runner, pane) !== command)
      throw new Error(
        'This changed while the person was asked, and nothing was done. Look at it again first.',
      )
    return pane
  })
}

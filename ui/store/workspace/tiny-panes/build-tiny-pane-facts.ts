/*
 * Maps the binding of a pane to the facts that its small preview shows. factsOf chooses a builder
 * by the kind of binding, either one below or one from a neighbouring module, and
 * buildTinyPaneFacts then adds the attention derived from the chip. Simple kinds give just an icon
 * and a text, while terminals, tasks, task boards and screenshots are described from the store. A
 * field without data is left undefined.
 */
import { ENDED_WITH_APP } from '@shared/terminals/terminal-status.ts'
import { pluralizeCount } from '@shared/count-text.ts'
import type { LayoutLeaf } from '@shared/workspace/layout-types.ts'
import type {
  CustomScriptBinding,
  LibraryContentBinding,
  ScriptBinding,
  ShellBinding,
  TaskBinding,
  TaskBoardBinding,
} from '@shared/workspace/pane-binding-types.ts'
import { getBindingRuntimeKey } from '@shared/workspace/runtime-keys.ts'
import { listProjectScreenshots } from '@/model/library/library-items.ts'
import { type ScriptStatus, scriptStatusLabel } from '@/model/settings/status-colors.ts'
import { findTaskById } from '@/model/tasks/task-changes.ts'
import { columnStatusFace, taskStatusFace } from '@/model/tasks/task-display.ts'
import { fitAspect, tinyPaneAttention, type TinyPaneFacts } from '@/model/workspace/panes/tiny-pane.ts'
import type { Velmora } from '../../store-slices.ts'
import { buildAiTinyPaneFacts } from './ai-facts.ts'
import { buildAutomationTinyPaneFacts } from './automation-facts.ts'
import { buildGitTinyPaneFacts } from './git-facts.ts'
import { buildPullRequestTinyPaneFacts } from './pull-request-facts.ts'

const LIBRARY_ROWS = 3

/**
 * Describes what a small preview of the pane shows. It only uses data that is already loaded, so that many previews can be shown
 * at once.
 */
export function buildTinyPaneFacts(store: Velmora, pane: LayoutLeaf): TinyPaneFacts {
  // Attention depends on the chip alone. A builder whose pane should draw attention has to say so
  // through its chip, since a strip isn't looked at.
  const facts = factsOf(store, pane)
  return { ...facts, attention: tinyPaneAttention(facts.chip) }
}

function factsOf(store: Velmora, pane: LayoutLeaf): TinyPaneFacts {
  const { binding } = pane
  switch (binding?.kind) {
    // A pane without a binding has nothing to wait for, so it counts as loaded.
    case undefined:
      return { loaded: true }
    case 'script':
    case 'shell':
    case 'customScript':
      return buildTerminalTinyPaneFacts(store, pane, binding)
    case 'ai':
      return buildAiTinyPaneFacts(store, binding)
    case 'task':
      return buildTaskTinyPaneFacts(store, binding)
    case 'taskBoard':
      return buildTaskBoardTinyPaneFacts(store, binding)
    case 'automation':
      return buildAutomationTinyPaneFacts(store, binding)
    case 'libraryContent':
      return buildLibraryTinyPaneFacts(store, binding)
    case 'browser':
      // The || also replaces an empty address, which ?? would let through as a blank text.
      return { loaded: true, placeholder: { icon: 'i-lucide-globe', text: binding.url || 'Browser' } }
    case 'artifact':
      return {
        loaded: true,
        placeholder: { icon: 'i-lucide-file-code', text: binding.label || 'Artifact' },
      }
    case 'pullRequest':
    case 'pullRequestDiff':
      return buildPullRequestTinyPaneFacts(store.state, binding)
    case 'unresolvedBinding':
      return { placeholder: { icon: 'i-lucide-unlink', text: 'Choose a binding' } }
    // Every kind without a case above goes to the git builder, which returns empty facts for kinds
    // it doesn't know. A new kind of binding thus compiles but stays blank until it gets a case.
    // The assertion holds because a missing binding was handled by the first case.
    default:
      return buildGitTinyPaneFacts(store, binding!)
  }
}

/**
 * Prefers what the state knows of the pane's terminal and falls back to the script or the binding,
 * so that a pane without an entry in terminalPanes still shows its command and folder.
 */
function buildTerminalTinyPaneFacts(
  store: Velmora,
  { id }: LayoutLeaf,
  binding: CustomScriptBinding | ScriptBinding | ShellBinding,
): TinyPaneFacts {
  const shown = store.state.terminalPanes[id]
  const script = binding.kind === 'script' ? store.getScriptById(binding.scriptId) : null
  const command = script?.command ?? (binding.kind === 'customScript' ? binding.command : null)
  // The || lets an empty folder fall through to the next source, from liveCwd down to the
  // binding's own cwd. If all are empty, the footer is left out.
  const path = shown?.liveCwd || shown?.cwd || script?.cwd || ('cwd' in binding ? binding.cwd : '')
  const key = getBindingRuntimeKey(binding, id)
  // Without a runtime key there is nothing to look up, so the status is "idle", which gives no
  // chip below.
  const status = shown?.displayStatus ?? (key ? store.getScriptDisplayStatus(key) : 'idle')
  const exitCode = shown?.exitCode ?? null
  const error = shown?.health.lastError
  const stateChip =
    status === 'idle' ? undefined : { text: scriptStatusLabel(status), status: status as ScriptStatus }
  const links = shown?.detectedLinks ?? []
  // A known exit code replaces the status in the chip: 0 gives "exit 0" in the success tone, 1
  // gives "exit 1" in the error tone, and null keeps the status. The ENDED_WITH_APP value of
  // lastError isn't shown as an error. The "Shell" placeholder gives way as soon as a link is
  // detected.
  return {
    loaded: true,
    placeholder:
      binding.kind === 'shell' && !links.length
        ? { icon: 'i-lucide-square-terminal', text: 'Shell' }
        : undefined,
    well: command ? { prefix: '$', parts: [command] } : undefined,
    chip:
      // A command that the user has stopped hasn't failed, whatever its exit code is.
      exitCode === null || shown?.status === 'stopped'
        ? stateChip
        : { text: `exit ${exitCode}`, mono: true, tone: exitCode ? 'error' : 'success' },
    strip:
      error && error !== ENDED_WITH_APP
        ? { text: error, tone: 'error', icon: 'i-lucide-triangle-alert' }
        : undefined,
    rows: links.slice(0, 3).map(({ text }) => ({
      text: text.replace(/^https?:\/\//, ''),
      icon: 'i-lucide-external-link',
    })),
    footer: path ? { path } : undefined,
  }
}

function buildTaskTinyPaneFacts(store: Velmora, { taskId, draftId }: TaskBinding): TinyPaneFacts {
  const { tasks } = store.state
  const task = taskId ? findTaskById(tasks, taskId) : null
  // Both a binding without a task id and an id that isn't found in the state end here. The
  // headline is the draft's title, if there is such a draft.
  if (!task) return { chip: { text: 'Draft' }, headline: draftId && tasks.drafts[draftId]?.title }
  const display = taskStatusFace(task, tasks.statuses)
  // Looked up by the task's own status id, so the chip carries the label of the column. If no
  // column has that id, the id itself is shown.
  const column = tasks.statuses.find(({ id }) => id === task.status)
  // These three statuses have a tone of their own; the others are passed on as a script status.
  // The chip gets one or the other, never both: "planned" gives the tone "info" and no status.
  const ownTones = { backlog: 'neutral', planned: 'info', inProgress: 'inProgress' } as const
  const tone = ownTones[display.status as keyof typeof ownTones]
  // The footer counts the workstreams once there is a plan, even if it has none, and shows the
  // state of the workflow until then.
  return {
    label: `#${task.number}`,
    statusMarker: display,
    chip: {
      text: column?.label ?? task.status,
      ...(tone ? { tone } : { status: display.status as ScriptStatus }),
    },
    headline: task.title,
    headlineLines: 2,
    rows: task.pullRequests?.slice(0, 3).map(({ number, repoFullName }) => ({
      text: `#${number}`,
      meta: repoFullName,
      icon: 'i-lucide-git-pull-request',
    })),
    strip: task.facts.blocked ? { text: 'Blocked', tone: 'warning', icon: 'i-lucide-ban' } : undefined,
    footer: {
      text: task.plan ? pluralizeCount(task.plan.workstreams.length, 'workstream') : task.workflow.state,
    },
  }
}

function buildLibraryTinyPaneFacts(
  { state }: Velmora,
  { filter, label, projectId }: LibraryContentBinding,
): TinyPaneFacts {
  // For other types, the library's content is only loaded while a pane shows it.
  if (filter.type !== 'screenshot')
    return { loaded: true, placeholder: { icon: 'i-lucide-library', text: label } }
  const items = listProjectScreenshots(state.data.libraryItems, projectId)
  // Zero or negative when all screenshots fit, which leaves out the footer. Five screenshots give
  // three rows and "+2 more".
  const rest = items.length - LIBRARY_ROWS
  return {
    chip: { text: `${items.length}` },
    rows: items.slice(0, LIBRARY_ROWS).map(({ name, width, height }) => ({
      text: name,
      meta: `${width}×${height}`,
      aspect: fitAspect(width, height),
    })),
    footer: rest > 0 ? { text: `+${rest} more` } : undefined,
  }
}

function buildTaskBoardTinyPaneFacts(store: Velmora, { projectId }: TaskBoardBinding): TinyPaneFacts {
  const { byProject, statuses } = store.state.tasks
  const known = byProject[projectId]
  // Without loaded, the empty facts differ from those of a loaded board that has no tasks, which
  // shows "0" and its columns.
  if (!known?.loaded) return {}
  const tasks = Object.values(known.byId)
  // The chip counts all tasks of the project, but only the first eight statuses become columns.
  // With more statuses, the counts of the columns can add up to less than the chip.
  return {
    chip: { text: `${tasks.length}` },
    columns: statuses.slice(0, 8).map(status => ({
      id: status.id,
      label: status.label,
      count: tasks.filter(task => task.status === status.id).length,
      display: columnStatusFace(status),
    })),
    footer: { text: `${tasks.filter(({ workflow }) => workflow.state === 'running').length} running` },
  }
}

/*
 * Gives the target of a monitor a title and an icon, and opens the pane that belongs to it. Names
 * are looked up in the store on each call, so a renamed or deleted target is noticed the next
 * time. Opening starts with the same description and stops if the target isn't openable.
 */
import { findTaskById } from '@/model/tasks/task-changes.ts'
import { formatTaskLabel } from '@/model/tasks/task-display.ts'
import type { MonitorTarget } from '@/model/ai/monitors/monitor-sources.ts'
import { resolveAiThreadEntry, threadDisplayTitle } from '@/model/ai/threads/thread-entries.ts'
import {
  capitalizeFirst,
  formatPullRequestNoun,
  formatPullRequestRef,
} from '@/model/pull-requests/formatters.ts'
import { getProjectForgeCapabilities } from '@/store/forges/forge-capabilities.ts'
import { useVelmora } from '@/store/useVelmora.ts'

export interface TargetDescription {
  title: string
  icon: string
  openable: boolean
}
/**
 * The record type requires an icon for each kind, so a new kind of target fails the type check
 * until it gets one here.
 */
const ICONS: Readonly<Record<MonitorTarget['kind'], string>> = {
  thread: 'i-lucide-message-square',
  automation: 'i-lucide-workflow',
  script: 'i-lucide-square-terminal',
  terminal: 'i-lucide-terminal',
  task: 'i-lucide-list-todo',
  pullRequest: 'i-lucide-git-pull-request',
  time: 'i-lucide-alarm-clock',
}

export function useMonitorTargetLinks(): {
  describe: (target: MonitorTarget) => TargetDescription
  open: (target: MonitorTarget) => Promise<boolean>
} {
  const store = useVelmora()
  const automationOf = ({ automationId }: Extract<MonitorTarget, { kind: 'automation' }>) =>
    store.state.data.automations.find(({ id }) => id === automationId)
  // A null ID, an unknown project and an empty name all end up as "this project".
  const projectName = (id: string | null) => (id && store.getProjectById(id)?.name) || 'this project'

  function nameOf(target: MonitorTarget): { title: string; openable: boolean } {
    // Derives both values from one lookup: undefined means that nothing was found, so the fallback
    // title is used and the target is not openable. An empty title still counts as found.
    const known = (title: string | undefined, otherwise: string) => ({
      title: title ?? otherwise,
      openable: title !== undefined,
    })
    switch (target.kind) {
      case 'thread': {
        const entry = resolveAiThreadEntry(store.state, target.threadId)
        // Uses at most eight characters from before the first hyphen: `3f2a91bc-77d0` becomes
        // `Thread 3f2a91bc`.
        const short = `Thread ${target.threadId.split('-')[0]!.slice(0, 8)}`
        return known(entry ? threadDisplayTitle(entry) : undefined, short)
      }
      case 'automation':
        // Distinguishes a monitor whose automation can't be found from one that was never limited
        // to a single automation.
        return known(automationOf(target)?.name, target.automationId ? 'Automation' : 'Any automation')
      case 'script':
        return known(store.getScriptById(target.scriptId)?.label, 'Script')
      case 'terminal':
        return { title: 'Terminal', openable: false }
      case 'task': {
        const task = target.taskId ? findTaskById(store.state.tasks, target.taskId) : null
        // Only used if the target has no task ID. With an ID that isn't found, the title is just
        // "Task".
        const some = target.projectId ? `Tasks in ${projectName(target.projectId)}` : 'Any task'
        return known(task ? formatTaskLabel(task) : undefined, target.taskId ? 'Task' : some)
      }
      case 'pullRequest': {
        const name = projectName(target.projectId)
        const forge = target.projectId ? getProjectForgeCapabilities(store.state, target.projectId) : null
        // Without a number, the target stands for the pull requests of a project. The plural is
        // made by adding "s" to the noun of its forge.
        const title = target.number
          ? `${name} ${formatPullRequestRef(forge, null, target.number)}`
          : `${capitalizeFirst(formatPullRequestNoun(forge))}s in ${name}`
        return { title, openable: false }
      }
      case 'time':
        return { title: 'Timer', openable: false }
    }
  }
  const describe = (target: MonitorTarget) => ({ ...nameOf(target), icon: ICONS[target.kind] })
  return {
    describe,
    async open(target) {
      // Looks the target up again at the time of the click. This also guarantees that the
      // automation below is found, which its non-null assertion relies on.
      if (!describe(target).openable) return false
      if (target.kind === 'automation')
        return !!(await store.openAutomationPaneInDedicatedTab(automationOf(target)!.id))
      if (target.kind === 'script') return !!(await store.openScript(target.scriptId))
      // The chain yields a task or some falsy value, and the latter makes the result false.
      const task = target.kind === 'task' && target.taskId && findTaskById(store.state.tasks, target.taskId)
      return task ? !!(await store.openTaskPane(task.projectId, task.id)) : false
    },
  }
}

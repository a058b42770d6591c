import type { ActivityItem } from '@shared/contract/app.ts'
import { computed, onScopeDispose, shallowRef } from 'vue'
import { nameActivity } from '@/model/explorer/activity-tree.ts'
import { describeWhatEnds, listWordsAtRisk } from '@/store/app/words-at-risk.ts'
import { getActivePlatformAdapter, invokeBackend } from '@/platform/backend-bridge.ts'
import { askConfirmation } from '@/store/app/confirmation.ts'
import { listUnsentWork } from '@/store/git/slow-work.ts'
import type { Velmora } from '@/store/useVelmora.ts'

/** Time limit for the backend's answer. Without it, a blocked backend would prevent closing the window. */
const LIST_MS = 1500
/** Most programs end in this time, so nothing is shown before. */
const QUICK_MS = 700
interface Ending {
  key: string
  name: string
  /** Set for a program in a terminal. */
  sessionId?: string
  /** Last line of a program that was asked to end. It may be a question. */
  lastLine?: string
}

export function useClosingQuestion(store: Velmora): void {
  const { window, app } = getActivePlatformAdapter()

  function nameOf(item: ActivityItem): string {
    const { binding, command, cwd, key, kind } = item
    const pane = kind === 'shell' ? store.getFirstOpenScriptPane(key) : null
    const project = store.getProjectForBinding(binding ?? null) ?? (cwd ? store.getProjectForCwd(cwd) : null)
    const name = pane && !command ? store.getPaneTitle(pane.paneId) : nameActivity(item)
    return [...new Set([name, project?.name])].filter(Boolean).join(' · ')
  }
  /** Lists what is running; null if the backend doesn't answer in time. */
  function listRunning(): Promise<Ending[] | null> {
    const late = new Promise<null>(resolve => setTimeout(resolve, LIST_MS, null))
    const listed = invokeBackend('list_activity').then(
      items =>
        items
          .filter(
            ({ displayStatus, ending, isUnsaved, live }) =>
              isUnsaved || (live && (displayStatus === 'running' || ending !== '')),
          )
          .map(item => ({
            key: item.task?.taskId ?? item.key,
            ...(item.stop === 'terminalSession' && { sessionId: item.sessionId, lastLine: item.lastLine }),
            name: item.isUnsaved
              ? `Unsaved words in “${item.label}”`
              : nameOf({ ...item, command: item.ending || item.command }),
          })),
      () => (app.hasBackend ? null : []),
    )
    return Promise.race([listed, late])
  }
  /** Lists running tasks, including those whose agent hasn't started yet because a worktree is being created. */
  const listTasks = (): Ending[] =>
    Object.values(store.state.tasks.byProject)
      .flatMap(({ byId }) => Object.values(byId))
      .filter(({ workflow }) => workflow.state === 'running')
      .map(({ id, number, title }) => ({ key: id, name: `#${number} ${title}` }))
  async function listWhatEnds(): Promise<Ending[]> {
    const loading = import('@/store/browser-views/pages-at-risk.ts')
    const pages = loading.then(({ listPagesAtRisk }) => listPagesAtRisk())
    const running = await listRunning()
    const { listRunningDownloads } = await loading
    const { url } = store.state.git.clonePicker
    const names = [
      ...listWordsAtRisk(),
      ...listUnsentWork(),
      ...(url ? [`Clone · ${url}`] : []),
      ...listRunningDownloads().map(({ name }) => `Download · ${name}`),
      ...(await pages),
      // If the backend doesn't answer, it also can't save the latest drafts.
      ...(running ? [] : ['Whatever else still runs', 'What you wrote in the last moments']),
    ]
    const known = new Set(running?.map(({ key }) => key))
    const tasks = listTasks().filter(({ key }) => !known.has(key))
    return [...names.map(name => ({ key: name, name })), ...tasks, ...(running ?? [])]
  }
  /**
   * Ends the programs in terminals. Shows those that take longer, because they may be saving, until they have ended or the person
   * has no more patience. Returns false if Orvo is to stay open.
   */
  async function endPrograms(): Promise<boolean> {
    const listed = (await listRunning()) ?? []
    const left = shallowRef(listed.flatMap(({ name, sessionId }) => (sessionId ? { name, sessionId } : [])))
    const end = (now: boolean) =>
      Promise.all(
        left.value.map(async one => {
          await invokeBackend('end_session_with_app', { sessionId: one.sessionId, now }).catch(() => {})
          left.value = left.value.filter(other => other !== one)
        }),
      )
    await Promise.race([end(false), new Promise(resolve => setTimeout(resolve, QUICK_MS))])
    const lines = left.value.length ? ((await listRunning()) ?? []) : []
    const lineOf = (id: string) => lines.find(({ sessionId }) => sessionId === id)?.lastLine
    const describe = ({ name, sessionId }: (typeof left.value)[number]) =>
      `• ${[name, lineOf(sessionId)].filter(Boolean).join(': ')}`
    const question = computed(() =>
      left.value.length
        ? {
            title: 'Waiting for programs to end',
            description: ['They may still be saving:', ...left.value.map(describe)].join('\n'),
            confirmLabel: 'End now',
            confirmColor: 'error' as const,
            cancelLabel: 'Keep Orvo open',
            needsAnswer: true,
          }
        : null,
    )
    if (!question.value) return true
    void window.answerClose('asks')
    const isOver = await askConfirmation(question.value, () => question.value)
    if (isOver) await end(true)
    return !left.value.length
  }
  async function answer(): Promise<void> {
    const confirmed = new Set<string>()
    let ending = await listWhatEnds()
    // If something else was started while the dialog was open, ask again.
    while (ending.some(({ key }) => !confirmed.has(key))) {
      void window.answerClose('asks')
      const closes = await askConfirmation({
        title: 'Close Orvo?',
        description: describeWhatEnds(ending.map(({ name }) => name)),
        confirmLabel: 'End and close',
        confirmColor: 'error',
      })
      if (!closes) return window.answerClose('stays')
      ending.forEach(({ key }) => confirmed.add(key))
      ending = await listWhatEnds()
    }
    return window.answerClose((await endPrograms()) ? 'closes' : 'stays')
  }
  onScopeDispose(window.onCloseRequested(() => void answer()))
}

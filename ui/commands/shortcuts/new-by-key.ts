import { askConfirmation } from '@/store/app/confirmation.ts'
import type { Velmora } from '@/store/useVelmora.ts'
import { formatShortcutLabel, useShortcutBindings } from './shortcut-labels.ts'

/** The key for something new begins a task beside tasks, and elsewhere a thread with an agent. */
let lastMade: 'task' | 'thread' | null = null
let isMistakable = false
let isKnown = false

export function noteNewByKey(made: 'task' | 'thread'): void {
  isMistakable = made === 'thread' && !isKnown && (isMistakable || lastMade === 'task')
  lastMade = made
}

/** For who has written down a task with that key and may take a new thread for another one: asked once, before an agent begins. */
export function askWhatWasBegun(): Promise<'thread' | 'task' | null> | null {
  if (!isMistakable) return null
  const key = formatShortcutLabel(useShortcutBindings().value.newTask)
  return askConfirmation({
    title: 'Let an agent begin with this?',
    description: `${key || 'The key'} begins a new task only beside tasks. Here it began a thread with an agent.`,
    // Who writes on without looking goes on with a task.
    confirmLabel: 'Make it a task',
    secondaryLabel: 'Send to the agent',
  }).then(answer => {
    if (!answer) return null
    isMistakable = false
    isKnown = true
    return answer === true ? 'task' : 'thread'
  })
}
/** What was written into a thread becomes a task that is being written. */
export async function writeTaskInstead(store: Velmora, cwd: string, text: string): Promise<void> {
  const projectId = store.getProjectIdForCwd(cwd)
  const opened = projectId ? await store.openNewTaskPane(projectId) : null
  const binding = opened && store.getPaneBinding(opened.paneId)
  const draft = binding?.kind === 'task' && store.state.tasks.drafts[binding.draftId ?? '']
  if (!draft) return
  const [title = '', ...body] = text.split('\n')
  draft.title = title.trim()
  draft.body = body.join('\n').trim()
}

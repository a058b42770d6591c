import type { Automation } from '@shared/automations/records.ts'
import type { AppDataChange } from '@shared/contract/workspace.ts'
import type { AppState } from '@/model/app/app-state.ts'
import { hasBackend, invokeBackend } from '@/platform/backend-bridge.ts'
import { recordError } from '../app/app-log.ts'
import { onAppStateReset } from '../app/state-reset.ts'
import { changeAppData } from '../workspace/base/app-data.ts'

interface Change {
  id: string
  /** Returns the automation as it is after the change. Undefined if the change deletes it. */
  edit: (before: Automation | undefined) => Automation | undefined
  command: () => Promise<AppDataChange>
}
export interface AutomationChanges {
  /**
   * Shows a change immediately and saves it. If that fails, the change is undone and the promise rejects. Without a backend, it
   * is saved as soon as there is one again.
   */
  change: (change: Change) => Promise<void>
  storeUnsent: () => void
}

export function createAutomationChanges(state: AppState): AutomationChanges {
  /**
   * Changes that are shown, but not saved yet. They are applied again on top of each reply from the backend, which lacks them.
   */
  const pending = new Set<Change>()
  let unsent: (() => Promise<void>)[] = []
  /** Commands are sent one at a time, so that the last reply is the newest. */
  let queue: Promise<unknown> = Promise.resolve()
  onAppStateReset(
    state,
    () => {
      pending.clear()
      unsent = []
    },
    { detached: true },
  )

  const find = (id: string) => state.data.automations.find(automation => automation.id === id)
  function put(id: string, automation: Automation | undefined): void {
    const all = state.data.automations
    if (automation && find(id)) state.data.automations = all.map(one => (one.id === id ? automation : one))
    else if (automation) state.data.automations = [...all, automation]
    else state.data.automations = all.filter(one => one.id !== id)
  }
  function showPending(): void {
    for (const { edit, id } of pending) put(id, edit(find(id)))
  }
  async function store(change: Change, before: Automation | undefined): Promise<void> {
    try {
      await changeAppData(state, change.command())
      pending.delete(change)
    } catch (error) {
      pending.delete(change)
      const stored = invokeBackend('get_app_state', null).then(({ data: { automations } }) => ({
        automations,
        order: { automations: automations.map(one => one.id) },
      }))
      await changeAppData(state, stored).catch(() => put(change.id, before))
      throw error
    } finally {
      showPending()
    }
  }
  function enqueue(work: () => Promise<void>): Promise<void> {
    const result = queue.then(work)
    queue = result.catch(() => {})
    return result
  }
  function storeUnsent(): void {
    const works = unsent
    unsent = []
    if (works.length) showPending()
    for (const work of works)
      enqueue(work).catch((error: unknown) => recordError(state, 'automations', error))
  }
  return {
    async change(change) {
      const { edit, id } = change
      const before = find(id)
      pending.add(change)
      put(id, edit(before))
      const work = () => store(change, before)
      if (!hasBackend()) return void unsent.push(work)
      storeUnsent()
      await enqueue(work)
    },
    storeUnsent,
  }
}

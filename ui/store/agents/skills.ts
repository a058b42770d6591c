/*
 * Keeps the list of skills in step with the backend, and reads and saves single skills. The list
 * is refreshed when the app state becomes ready, when the backend reports a change, and after a
 * save. Refreshing, reading and saving share one `error`, which the next success clears.
 */
import type { NewSkill, Skill } from '@shared/contract/agent-tools.ts'
import { toErrorMessage } from '@shared/errors.ts'
import { effectScope, shallowReactive, watch } from 'vue'
import { invokeBackend, subscribeBackendEvent } from '@/platform/backend-bridge.ts'
import { createCoalescedRefresh } from '../app/coalesced-refresh.ts'
import { state } from '../app/state.ts'

export interface SkillsStore {
  readonly skills: readonly Skill[]
  readonly loading: boolean
  readonly error: string | null
  refresh: () => Promise<void>
  read: (path: string) => Promise<string>
  save: (skill: NewSkill) => Promise<Skill>
}

function createSkills(): SkillsStore {
  const data = shallowReactive({ skills: [] as readonly Skill[], error: null as string | null })
  const fail = (error: unknown) => (data.error = toErrorMessage(error))
  const { loading, refresh } = createCoalescedRefresh({
    load: () => invokeBackend('list_skills'),
    apply: skills => Object.assign(data, { skills, error: null }),
    fail,
    clear: () => Object.assign(data, { skills: [], error: null }),
  })
  // Returns nothing and drops the rejection, so it can serve as an event handler and in a watcher
  // without unhandled errors.
  const refreshQuietly = () => void refresh().catch(() => {})
  void subscribeBackendEvent('skills:changed', refreshQuietly).catch(fail)
  watch(
    () => state.ready,
    isReady => isReady && refreshQuietly(),
    { immediate: true },
  )
  // Notes a failure for display and still throws it, so the caller must handle the rejection, too.
  async function ask<T>(send: () => Promise<T>): Promise<T> {
    try {
      const reply = await send()
      data.error = null
      return reply
    } catch (error) {
      fail(error)
      throw error
    }
  }
  return {
    get skills() {
      return data.skills
    },
    get error() {
      return data.error
    },
    get loading() {
      return loading.value
    },
    refresh,
    read: path => ask(() => invokeBackend('read_skill', { path })),
    save: skill =>
      ask(async () => {
        const saved = await invokeBackend('save_skill', { ...skill })
        // Waits for the list, so the caller can look for the new skill there afterwards. A failed
        // refresh must not make the finished save look failed.
        await refresh().catch(() => {})
        return saved
      }),
  }
}

let store: SkillsStore | undefined
export function useSkills(): SkillsStore {
  return (store ??= effectScope(true).run(createSkills)!)
}

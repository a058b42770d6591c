/*
 * Simulates the backend in memory for tests of the store. `openPage` loads the modules anew and
 * installs an adapter whose commands go through `invoke`, which records the call, runs the
 * matching entry of `answers` and replies with a copy. Records and drafts belong to the
 * FakeBackend object, so the next page finds them again, while the listeners of the previous page
 * are dropped. Tests steer it by replacing answers, holding back a reply, emitting events or
 * reporting a health status.
 */
import { vi } from 'vitest'
import {
  type BackendHealthSnapshot,
  type BackendHealthStatus,
  createInitialBackendHealthSnapshot,
} from '@shared/backend-health.ts'
import type { AppData, Project } from '@shared/contract/workspace.ts'
import { mergeChanges } from '@shared/merge-edited-records.ts'
import { defaultAppData } from '@/model/workspace/state.ts'
import type { PlatformAdapter } from '@/platform/platform-adapter.ts'
import type { Velmora } from '../store-slices.ts'

type Answer = (payload: never) => unknown
type Listener<T> = (payload: T) => void

/**
 * Stores a draft only if `over` is the text that is stored now, and then returns null. Otherwise
 * nothing changes and the stored text is returned: if "b" is stored, writing "c" over "a" returns
 * "b".
 */
function writeOver(
  texts: Record<string, string>,
  { key, text, over }: Record<'key' | 'text' | 'over', string>,
) {
  const stands = texts[key] ?? ''
  if (stands !== over) return stands
  texts[key] = text
  return null
}

/** Simulates the backend and its stored records, for tests of the store. The data survives a reload of the page. */
export class FakeBackend {
  readonly stored = {
    data: defaultAppData(),
    settings: {} as object,
    workspace: {} as object,
    explorer: {} as object,
  }
  readonly commitMessages: Record<string, string> = {}
  readonly taskComments: Record<string, string> = {}
  readonly pullRequestComments: Record<string, string> = {}
  /**
   * Contains the commands sent while the backend was ready, even those without an answer. Payloads
   * are copies, so later changes by the page don't alter them.
   */
  readonly calls: [command: string, payload: unknown][] = []
  /** Presses a notification of the system that leads to `target`. */
  pressNotification = (_target: unknown): void => {}
  /**
   * An arrow function, because the adapter passes it on as a plain property and `this` must remain
   * this object. Only the latest handler is kept.
   */
  private readonly onNotificationPress = (handler: (target: unknown) => void) => {
    this.pressNotification = handler
    return () => {}
  }
  readonly answers: Record<string, Answer> = {
    get_app_state: () => this.stored,
    get_git_repo_snapshot: () => null,
    list_git_commit_message_drafts: () => this.commitMessages,
    update_git_commit_message_draft: change => writeOver(this.commitMessages, change),
    list_task_comment_drafts: () => this.taskComments,
    update_task_comment_draft: change => writeOver(this.taskComments, change),
    list_pull_request_comment_drafts: () => this.pullRequestComments,
    update_pull_request_comment_draft: change => writeOver(this.pullRequestComments, change),
    // Replaces just the top-level records that were sent. `void` drops the result of the
    // assignment, so the reply is null.
    save_ui_state: (record: object) => void Object.assign(this.stored, record),
    // Without a `base`, the sent settings replace the stored ones completely. With one, they are
    // merged with what is stored by now.
    save_settings: ({ settings, base }: { settings: object; base?: object }) =>
      (this.stored.settings = base
        ? (mergeChanges(base, settings, this.stored.settings) as object)
        : settings),
    check_project_folders: () => [],
    analyze_project_setup: () => [],
    list_builtin_workspace_templates: () => [],
    list_pane_statuses: () => [],
    list_terminal_pane_states: () => [],
    list_cloudflare_tunnels: () => [],
    add_project: ({ path }: { path: string }) => this.addProject(path),
    scan_project: () => this.stored.data,
    list_activity: () => [],
    get_pull_request_signals: () => [],
    get_pull_request_availability: () => [],
    get_pull_request_poll_status: () => null,
    set_pull_request_demand: () => null,
    get_registry_agents: () => ({ agents: [], registry: { state: 'fresh' } }),
    get_agent_auth_statuses: () => ({}),
    get_available_agents: () => ({ agents: [], registry: { state: 'fresh' } }),
    list_ai_client_tool_calls: () => [],
    list_ai_thread_summaries: () => [],
    list_active_ai_prompt_states: () => [],
    remove_project: ({ projectId }: { projectId: string }) =>
      this.setProjects(this.stored.data.projects.filter(({ id }) => id !== projectId)),
  }
  health = createInitialBackendHealthSnapshot()
  readonly capabilities = ['task-summaries-v1']
  pickedFolder: string | null = null
  private readonly healthListeners = new Set<Listener<BackendHealthSnapshot>>()
  private readonly listeners = new Map<string, Set<Listener<never>>>()

  constructor(status: BackendHealthStatus = 'ready', generation = 1) {
    Object.assign(this.health, { status, generation })
  }

  /**
   * Creates a new snapshot, so one that was handed out earlier keeps its values. Reporting "ready"
   * with a higher generation makes a running store recover, as after a restart.
   */
  report(status: BackendHealthStatus, generation = this.health.generation): void {
    this.health = { ...this.health, status, generation }
    for (const listener of this.healthListeners) listener(this.health)
  }
  emit(event: string, payload: unknown): void {
    for (const listener of this.listeners.get(event) ?? []) listener(payload as never)
  }
  countCalls(command: string): number {
    return this.calls.filter(([name]) => name === command).length
  }
  /**
   * Returns the new `stored.data` object itself, not a copy, because `asChange` recognizes it by
   * identity.
   */
  setProjects(projects: Project[]): AppData {
    return (this.stored.data = { ...this.stored.data, projects })
  }
  /**
   * Adding a known path changes nothing. The id is derived from the path, so tests can predict it:
   * "/a" becomes "id:/a".
   */
  addProject(path: string): AppData {
    const { projects } = this.stored.data
    if (projects.some(project => project.path === path)) return this.stored.data
    return this.setProjects([...projects, { id: `id:${path}`, name: path, path, scriptGroups: [] }])
  }
  /** Holds back the next reply to a command. Call the returned function to send it. */
  hold(command: string): () => void {
    const answer = this.answers[command]!
    let release = () => {}
    // The promise runs its callback immediately, so `release` is already the real function when it
    // is returned below.
    const released = new Promise<void>(resolve => (release = resolve))
    this.answers[command] = async payload => {
      // Restores the usual answer first, so that only one call is held and a second one gets its
      // reply at once.
      this.answers[command] = answer
      // The answer is worked out and copied when the command arrives. Changes made before the
      // release therefore don't appear in the late reply.
      const result = structuredClone(answer(payload))
      await released
      return result
    }
    return release
  }

  /** Turns a test's answer with all records into the form in which the backend reports changes. */
  private asChange(answer: unknown): unknown {
    const { data } = this.stored
    // Some replies wrap the records in `change` next to other fields. Only the wrapped part is
    // converted.
    if (typeof answer === 'object' && answer && 'change' in answer)
      return { ...answer, change: this.asChange(answer.change) }
    // Compares by identity, so an answer is converted only if it returns `stored.data` itself.
    if (answer !== data) return answer
    const lists = Object.entries(data).filter(([, list]) => Array.isArray(list)) as [
      string,
      { id: string }[],
    ][]
    // Adds the ids of each list in their order. Projects "a" and "b" give `order.projects` as
    // ["a", "b"].
    return {
      ...data,
      order: Object.fromEntries(lists.map(([name, list]) => [name, list.map(({ id }) => id)])),
    }
  }
  private async invoke(command: string, payload: unknown): Promise<unknown> {
    // Fails before the call is recorded, so `countCalls` doesn't count attempts made while the
    // backend was away.
    if (this.health.status !== 'ready') throw new Error('Backend is not ready.')
    // The JSON round trip leaves plain data without proxies or undefined fields. A missing payload
    // is skipped, because JSON.parse can't read undefined.
    const sent = payload === undefined ? undefined : JSON.parse(JSON.stringify(payload))
    this.calls.push([command, sent])
    const answer = this.answers[command]
    if (!answer) throw new Error(`Unknown command: ${command}`)
    const given = await answer(sent as never)
    const result = command === 'get_app_state' ? given : this.asChange(given)
    // Copied, so that the page can't change the stored records through a reply.
    return result === undefined ? null : structuredClone(result)
  }

  /** Loads all modules anew. Tests have to import what uses the store after this call. */
  async openPage(): Promise<Velmora> {
    const isReady = () => this.health.status === 'ready'
    // Modules of an earlier page may still be alive. Without their listeners, they no longer react
    // to reports and events.
    this.healthListeners.clear()
    this.listeners.clear()
    vi.resetModules()
    // Has to be imported after the module reset, so that the adapter is set in the same module
    // instance that the new store uses. The store is imported last and finds the adapter in place.
    const { setActivePlatformAdapter } = await import('@/platform/backend-bridge.ts')
    setActivePlatformAdapter({
      app: {
        // A getter, so that each access sees the current health instead of the one at the time of
        // opening.
        get hasBackend() {
          return isReady()
        },
        getVersion: async () => '1.2.3',
        backendCapabilities: this.capabilities,
        waitForBackendCapabilities: async () => {},
      },
      backend: { invoke: (command: string, payload: unknown) => this.invoke(command, payload) },
      files: { getPathForFile: async () => null },
      events: {
        subscribe: async (event: string, listener: Listener<never>) => {
          const own = this.listeners.get(event) ?? new Set()
          this.listeners.set(event, own.add(listener))
          return () => own.delete(listener)
        },
      },
      backendHealth: {
        getSnapshot: () => this.health,
        subscribe: (listener: Listener<BackendHealthSnapshot>) => {
          this.healthListeners.add(listener)
          return () => this.healthListeners.delete(listener)
        },
      },
      dialog: { openFolder: async () => this.pickedFolder },
      paths: { homeDir: async () => '/home/zoe' },
      window: { isFocused: async () => true, onFocusChanged: () => () => {} },
      notification: { supported: false, onClick: this.onNotificationPress },
      updater: { supported: false, check: async () => null },
      opener: {},
    } as unknown as PlatformAdapter)
    return (await import('../useVelmora.ts')).useVelmora()
  }
}

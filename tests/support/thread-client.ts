import { resolve } from 'node:path'
import type { AiPromptRequest } from '@shared/ai/prompt-records.ts'
import type { AiSessionView } from '@shared/ai/session-records.ts'
import type { AiSessionSpec } from '@shared/ai/session-spec.ts'
import { type AiViewPatch, applyPatchToView, shouldReplaceSessionView } from '@shared/ai/view-patches.ts'
import type { AppSettings } from '@shared/settings/app-settings.ts'
import { BackendClient } from './backend-client.ts'

const custom = (id: string, command: string, ...args: string[]) => ({
  id,
  name: id,
  command,
  args,
  env: {},
  icon: null,
})
const CUSTOM_AGENTS = [
  custom('small', resolve('tests/support/small-agent.mjs')),
  custom('mute', 'sleep', '600'),
  custom('lame', 'sh', '-c', 'echo "Error: no engine, key $SCRIPTED_API_KEY" >&2; exit 3'),
]

/** Starts a backend with the scripted agent installed and the small one added by the person. */
export async function startAgentBackend(folder: string, env: NodeJS.ProcessEnv = {}): Promise<BackendClient> {
  const backend = new BackendClient(folder, {
    ORVO_SCRIPTED_AGENT: resolve('tests/support/scripted-agent.mjs'),
    ORVO_SCRIPTED_STEP_MS: '0',
    ...env,
  })
  await backend.invoke('save_settings', {
    settings: { customAgents: CUSTOM_AGENTS } as unknown as AppSettings,
  })
  return backend
}

/** Follows a thread as the page does: by full views and patches, without polling. */
export class ThreadClient {
  private readonly seen = new Map<string, AiSessionView>()
  private next = 0
  view: AiSessionView | undefined

  private constructor(
    readonly backend: BackendClient,
    readonly threadId: string,
  ) {}

  static async open(
    backend: BackendClient,
    spec: Partial<AiSessionSpec> & { cwd: string; agentDefinitionId?: string },
  ): Promise<ThreadClient> {
    const threadId = spec.threadId ?? `t-${Math.random().toString(36).slice(2)}`
    const client = new ThreadClient(backend, threadId)
    const full = { agentId: 'scripted', label: 'New thread', ...spec, threadId }
    // Tests make the repositories of their threads themselves, so they also trust them.
    if (backend.trustsProjects) await backend.invoke('trust_git_repository', { cwd: spec.cwd })
    await backend.invoke('ensure_ai_session_view', { spec: full })
    shown.set(backend, [...(shown.get(backend) ?? []), threadId])
    await backend.invoke('set_ai_session_interest', {
      threadIds: shown.get(backend)!,
      resyncThreadIds: [],
    })
    client.follow()
    return client
  }

  /** Applies the events that were received since the last call. */
  follow(): AiSessionView {
    for (const { event, payload } of this.backend.events.slice(this.next)) {
      if ((payload as { threadId?: string } | null)?.threadId !== this.threadId) continue
      if (event === 'ai-session-view:changed') {
        const { view } = payload as { view: AiSessionView }
        if (shouldReplaceSessionView(this.view, view)) this.view = view
      } else if (event === 'ai-session-view:patch') {
        const next = applyPatchToView(this.view, payload as AiViewPatch)
        if (next === 'needs-full') throw new Error(`A patch does not fit: ${JSON.stringify(payload)}`)
        if (next !== 'stale') this.view = next
      }
      if (this.view) this.seen.set(`${this.view.viewEpoch}:${this.view.revision}`, this.view)
    }
    this.next = this.backend.events.length
    return this.view!
  }
  /** The client's view from when it had the same revision as the given one, to compare both. */
  heldAt({ viewEpoch, revision }: AiSessionView): AiSessionView | undefined {
    this.follow()
    return this.seen.get(`${viewEpoch}:${revision}`)
  }

  send(prompt: string, request: Partial<AiPromptRequest> = {}) {
    return this.backend.invoke('send_ai_session_prompt', {
      threadId: this.threadId,
      request: { prompt, ...request },
    })
  }
  async until(isThere: (view: AiSessionView) => boolean, ms = 60_000): Promise<AiSessionView> {
    const end = Date.now() + ms
    while (!isThere(this.follow())) {
      if (Date.now() > end)
        throw new Error(`Still ${this.view!.status}: ${JSON.stringify(this.view!.turns.at(-1))}`)
      await new Promise(done => setTimeout(done, 2))
    }
    return this.view!
  }
  async answer(optionId = 'yes'): Promise<void> {
    const { pendingPermissions } = await this.until(view => view.pendingPermissions.length > 0)
    await this.backend.invoke('respond_ai_pending_input', {
      sessionId: this.threadId,
      requestId: pendingPermissions[0]!.requestId,
      action: 'accept',
      optionId,
      answers: {},
    })
  }
  idle(): Promise<AiSessionView> {
    return this.until(
      ({ status, queuedPrompts }) => ['ready', 'error'].includes(status) && !queuedPrompts.length,
    )
  }
}
const shown = new WeakMap<BackendClient, string[]>()

export const textOfTurn = (view: AiSessionView, index = -1): string =>
  view.turns
    .at(index)!
    .items.flatMap(item => (item.kind === 'text' ? [item.segment.text] : []))
    .join('')

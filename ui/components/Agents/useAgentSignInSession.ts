import { baseAgentId } from '@shared/agent-ids.ts'
import type { AgentAuthChange, AgentAuthMethod, AgentAuthStatus } from '@shared/contract/agents.ts'
import type { TerminalPaneState } from '@shared/contract/terminals.ts'
import { toErrorMessage } from '@shared/errors.ts'
import { createBoundLeaf } from '@shared/workspace/layout-tree.ts'
import type { LayoutLeaf } from '@shared/workspace/layout-types.ts'
import { onScopeDispose, ref, type Ref, shallowRef, watch } from 'vue'
import { invokeBackend, subscribeBackendEvent } from '@/platform/backend-bridge.ts'

export type AgentSignInPhase = 'loading' | 'choosing' | 'starting' | 'running' | 'done' | 'failed' | 'closed'

const VERDICT_TIMEOUT_MS = 60_000
const NOT_SIGNED_IN =
  "The login finished, but the agent still reports it isn't signed in. An auth variable in Orvo's environment may override it."

export interface AgentSignInSession {
  methods: Ref<AgentAuthMethod[]>
  selectedMethod: Ref<string>
  phase: Ref<AgentSignInPhase>
  pane: Ref<LayoutLeaf | null>
  signedIn: Ref<AgentAuthStatus | null>
  error: Ref<string>
  start: () => Promise<void>
  /** Ends the sign-in when the person confirms that it is done, because some agents don't end by themselves. */
  finish: () => Promise<void>
  cancel: () => Promise<void>
  retry: () => Promise<void>
}
interface Attempt {
  /** Removes the terminal. With `stop` its process is ended, too. */
  close: (stop: boolean) => Promise<void>
  confirm: (status: AgentAuthStatus) => Promise<void>
}

/** Runs an agent's sign-in command in a terminal until the agent confirms the sign-in. */
export function useAgentSignInSession(options: {
  agentId: () => string
  done: (status: AgentAuthStatus) => void
  cancel: () => void
}): AgentSignInSession {
  const methods = ref<AgentAuthMethod[]>([])
  const selectedMethod = ref('')
  const phase = ref<AgentSignInPhase>('loading')
  const pane = shallowRef<LayoutLeaf | null>(null)
  const signedIn = shallowRef<AgentAuthStatus | null>(null)
  const error = ref('')
  let current: Attempt | null = null
  let generation = 0

  function fail(reason: unknown): void {
    error.value = toErrorMessage(reason)
    phase.value = 'failed'
  }
  async function leave(): Promise<number> {
    const own = ++generation
    pane.value = null
    await current?.close(true)
    current = null
    return own
  }

  function attempt(): void {
    const agentId = options.agentId()
    let state: TerminalPaneState | null = null
    let status: AgentAuthStatus | null = null
    let [isOpen, hasExited] = [true, false]
    let timer: ReturnType<typeof setTimeout> | undefined
    let closing: Promise<void> | null = null
    const leaf = shallowRef<LayoutLeaf | null>(null)
    const subscriptions: Promise<() => void>[] = []
    let work: Promise<void> = Promise.resolve()

    async function release(stop: boolean): Promise<void> {
      isOpen = false
      clearTimeout(timer)
      for (const subscription of subscriptions) void subscription.then(end => end())
      if (current === own) pane.value = null
      await work.catch(() => {})
      if (!state || !leaf.value) return
      const { id: paneId } = leaf.value
      const { key } = state
      const steps = [
        ...(stop ? [() => invokeBackend('stop_terminal_panes', { paneIds: [paneId] })] : []),
        () => invokeBackend('drop_terminal_pane', { paneId }),
        () => invokeBackend('clear_terminal_history', { key }),
      ]
      const failures: unknown[] = []
      for (const step of steps) await step().catch((reason: unknown) => failures.push(reason))
      if (failures.length) throw failures[0]
    }
    const close = (stop: boolean) =>
      (closing ??= release(stop).catch((reason: unknown) => {
        closing = null
        throw reason
      }))
    async function confirm(found: AgentAuthStatus): Promise<void> {
      await close(!hasExited).catch(() => {})
      if (current !== own) return
      signedIn.value = found
      phase.value = 'done'
      options.done(found)
    }
    const own: Attempt = { close, confirm }
    current = own

    async function giveUp(reason: unknown): Promise<void> {
      if (!isOpen) return
      const cause = await close(true).then(
        () => reason,
        (failure: unknown) => failure,
      )
      if (current === own) fail(cause)
    }
    async function tryToFinish(): Promise<void> {
      if (isOpen && hasExited && status) await confirm(status)
    }
    function exited(): void {
      if (!hasExited)
        timer = setTimeout(() => void giveUp(new Error("Couldn't confirm sign-in")), VERDICT_TIMEOUT_MS)
      hasExited = true
    }
    function hearAgent(change: AgentAuthChange): void {
      const isOurs = change.agentId === baseAgentId(agentId) && (change.probeAgentId ?? agentId) === agentId
      if (!isOpen || !isOurs) return
      status = change.status?.kind === 'none' ? null : change.status
      if (change.loginResult !== undefined) {
        if (change.error || !status) return void giveUp(new Error(change.error ?? NOT_SIGNED_IN))
        exited()
      }
      void tryToFinish()
    }
    function hearExit(code: number | null | undefined, message: string): void {
      if (!isOpen) return
      if (code !== 0) {
        // The terminal stays until the next attempt, because it shows why the sign-in failed.
        isOpen = false
        if (current === own) fail(new Error(message))
        return
      }
      exited()
      void tryToFinish()
    }

    async function prepare(): Promise<void> {
      subscriptions.push(
        subscribeBackendEvent('agent-auth:changed', hearAgent),
        subscribeBackendEvent('terminal:state', ({ state: next }) => {
          if (isOpen && next.paneId === leaf.value?.id) state = next
        }),
        subscribeBackendEvent('session:exit', ({ sessionId, code }) => {
          if (state?.sessionId === sessionId) hearExit(code, "Sign-in didn't finish")
        }),
      )
      await Promise.all(subscriptions)
      if (!isOpen) return
      const methodId = selectedMethod.value
      const launch = await invokeBackend('prepare_agent_terminal_login', { agentId, methodId })
      if (!isOpen) return
      const { label: name, cwd, program, args, env } = launch
      const purpose = { kind: 'agentLogin' as const, agentId, methodId }
      const binding = { kind: 'customScript' as const, name, command: '', cwd, program, args, env, purpose }
      leaf.value = createBoundLeaf(binding)
      const { id: paneId } = leaf.value
      state = await invokeBackend('ensure_terminal_pane', { request: { paneId, binding } })
      if (!isOpen) return
      const started = await invokeBackend('start_terminal_panes', { paneIds: [paneId] })
      state = started.find(other => other.paneId === paneId) ?? state
      if (!isOpen) return
      pane.value = leaf.value
      phase.value = 'running'
    }
    work = prepare()
    work.then(
      () => {
        const code = state?.exitCode
        if (code !== null && code !== undefined) hearExit(code, 'Sign-in did not finish')
      },
      (reason: unknown) => void giveUp(reason),
    )
  }

  async function start(): Promise<void> {
    try {
      const own = await leave()
      if (own !== generation) return
      phase.value = 'starting'
      error.value = ''
      attempt()
    } catch (reason) {
      fail(reason)
    }
  }
  async function loadMethods(): Promise<void> {
    const own = ++generation
    try {
      phase.value = 'loading'
      signedIn.value = null
      pane.value = null
      await current?.close(true)
      current = null
      const probe = await invokeBackend('probe_agent_auth', { agentId: options.agentId() })
      if (own !== generation) return
      methods.value = probe.methods.filter(({ kind }) => kind === 'terminal')
      const [first] = methods.value
      if (!first) throw new Error('No terminal sign-in method available')
      selectedMethod.value = first.id
      if (methods.value.length > 1) phase.value = 'choosing'
      else await start()
    } catch (reason) {
      if (own === generation) fail(reason)
    }
  }
  watch(options.agentId, loadMethods, { immediate: true })
  onScopeDispose(() => void leave().catch(() => {}))

  return {
    methods,
    selectedMethod,
    phase,
    pane,
    signedIn,
    error,
    start,
    async finish() {
      const [agentId, attempt] = [options.agentId(), current]
      const { status } = await invokeBackend('probe_agent_auth', { agentId })
      if (!status || status.kind === 'none') throw new Error('The agent says that you aren’t signed in yet.')
      await attempt?.confirm(status)
    },
    async cancel() {
      phase.value = 'closed'
      try {
        await leave()
        options.cancel()
      } catch (reason) {
        fail(reason)
      }
    },
    retry: () => (methods.value.length ? start() : loadMethods()),
  }
}

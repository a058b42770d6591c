import { listSelectOptions } from '@shared/ai/agent-options.ts'
import type { AiPromptRequest } from '@shared/ai/prompt-records.ts'
import type { AiSessionPurpose } from '@shared/ai/session-records.ts'
import type { AiSessionSettingsUpdate, AiSessionSpec } from '@shared/ai/session-spec.ts'
import { isFullAccessModeValue } from '@shared/ai-modes.ts'
import { homeFolder } from '@system/places.ts'
import type { ThreadRecord } from '../ai/thread-record.ts'
import { isOfAssistant, LEAST_RIGHTS, letsGoOn, mayDoMore } from '../ai/thread-rights.ts'
import type { Invoke } from '../service.ts'
import type { Judges, Needed } from './judge.ts'
import type { KnownPlaces } from './known-places.ts'

export type FindThread = (threadId: string) => Pick<ThreadRecord, 'details' | 'view'> | null

const USE: Needed = ['allowAiSessions']
const GRANT: Needed = ['allowAiSessions', 'allowAiGrantPermissions']
/** Settings that a device may change, apart from the permission mode. Any other field could move an agent to another folder. */
const HARMLESS = new Set([
  'extendedContext',
  'effort',
  'mode',
  'model',
  'permissionMode',
  'provider',
  'speed',
])
const choosing = ({ permissionMode }: { permissionMode?: string | null }): Needed =>
  letsGoOn(permissionMode) ? GRANT : USE
const changing = ({ update }: { update: AiSessionSettingsUpdate }): Needed =>
  Object.keys(update).every(key => HARMLESS.has(key)) ? choosing(update) : GRANT

/** Returns the permission for Orvo's assistant. It needs one of its own, because it can control the whole app. */
const ofPurpose = (purpose: AiSessionPurpose | undefined): Needed =>
  isOfAssistant({ purpose }) ? ['allowAppAiAssistant'] : []
/** Tells if a prompt calls a custom agent. Such agents have rules of their own, and may never ask for permission. */
const callsAgent = ({ displaySegments = [] }: AiPromptRequest) =>
  displaySegments.some(
    segment =>
      segment.kind === 'mention' && typeof segment.target === 'object' && 'agentId' in segment.target,
  )

/**
 * Decides which permissions a device needs to use agents. Starting an agent that doesn't ask counts like approving everything
 * that it does.
 */
export function createAiJudges(
  invoke: Invoke,
  findThread: FindThread,
  places: Pick<KnownPlaces, 'isOpen' | 'requireOpen'>,
  requireRightTo: (command: 'create_git_worktree', payload: unknown) => Promise<void>,
) {
  /**
   * Tells if an agent could read files that aren't open to devices. Most agents read the files of their folder without asking.
   * Without a project, that is the home folder.
   */
  const readsMore = async ({ cwd, purpose }: Pick<AiSessionSpec, 'cwd' | 'purpose'>) =>
    !ofPurpose(purpose).length && !(await places.isOpen(cwd || homeFolder()))
  /** A thread that is to work in a new worktree creates it with its next prompt, and git may run hooks of the project then. */
  async function placing({ cwd, projectRootPath, target }: Partial<AiSessionSpec>): Promise<Needed> {
    if (target === 'newWorktree' && (projectRootPath ?? cwd) === cwd)
      await requireRightTo('create_git_worktree', { cwd })
    return USE
  }
  const starting = async ({ spec }: { spec: AiSessionSpec }): Promise<Needed> => [
    ...(await placing(spec)),
    ...ofPurpose(spec.purpose),
    ...((await readsMore(spec)) ? GRANT : choosing(spec)),
  ]
  async function prompting({ threadId }: { threadId: string }): Promise<Needed> {
    const thread = findThread(threadId)
    if (!thread) return USE
    const { view } = thread
    const { cwd, projectRootPath, purpose } = view
    const isThere = (await invoke('check_paths_exist', { cwd, paths: ['.'] })).length > 0
    // A worktree that was deleted is created again.
    const place = isThere ? cwd : (projectRootPath ?? cwd)
    await placing(isThere ? view : { cwd: place, target: 'newWorktree' })
    // A device that may not grant permissions has no more rights than an agent that always asks.
    const isFree =
      mayDoMore(thread, { ...LEAST_RIGHTS, purpose }) || (await readsMore({ cwd: place, purpose }))
    return [...ofPurpose(purpose), ...(isFree ? GRANT : USE)]
  }
  return {
    async ensure_ai_session_view({ spec }) {
      // If the thread exists already, it keeps its settings and its folder, so these needn't be checked.
      if (findThread(spec.threadId)) return USE
      await places.requireOpen(spec)
      return [...(await starting({ spec })), ...(spec.agentDefinitionId ? GRANT : [])]
    },
    send_ai_session_prompt: async ({ request, threadId }) => [
      ...(await prompting({ threadId })),
      ...(callsAgent(request) ? GRANT : []),
    ],
    mutate_ai_session_queue: prompting,
    correct_queued_ai_prompt: prompting,
    start_ai_thread_goal: prompting,
    resume_ai_thread_goal: prompting,
    update_ai_session_settings: changing,
    update_ai_session_spec: changing,
    broadcast_ai_prompt_state: ({ payload }) => choosing(payload),
    create_ai_session: starting,
    move_ai_session_thread: placing,
    run_warmable_ephemeral_ai_request: starting,
    prewarm_ephemeral_ai_request: starting,
    async set_ai_config_option({ sessionId, configId, value }) {
      const options = await invoke('get_ai_session_config_options_by_session_id', { sessionId })
      const option = options.find(({ id }) => id === configId)
      const choice = listSelectOptions(option).find(one => one.value === value)
      const isFree = choice?.autoAcceptPermissionMode || isFullAccessModeValue(String(value))
      return isFree || (option?.category === 'mode' && letsGoOn(String(value))) ? GRANT : USE
    },
    async respond_ai_pending_input({ sessionId, requestId, action, optionId, answers, feedback }) {
      const views = await invoke('list_ai_session_views', null)
      const key = sessionId.replace(/^ai:/, '')
      const view = views.find(one => one.threadId === key || one.backendSessionId === key)
      // An answer with words makes the agent work on, just like a prompt.
      const hasWords = !!feedback?.trim() || Object.keys(answers).length > 0
      const needed = hasWords ? await prompting({ threadId: view?.threadId ?? key }) : USE
      const options = view?.pendingPermissions?.find(asked => asked.requestId === requestId)?.options
      // Answering a question or refusing a request allows nothing to the agent.
      const isHarmless =
        action !== 'accept' ||
        view?.pendingQuestions.some(asked => asked.requestId === requestId) ||
        options?.find(({ id }) => id === optionId)?.kind.startsWith('reject')
      return isHarmless ? needed : [...needed, ...GRANT]
    },
    async respond_agent_call({ threadId, decision, message }) {
      if (decision !== 'deny') return GRANT
      return message?.trim() ? await prompting({ threadId }) : USE
    },
  } satisfies Partial<Judges>
}

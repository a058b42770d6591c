/*
 * Changes the settings of a session. The choice shows on the page at once and is written to the
 * pane's binding, and then one of three ways is taken. For a view the change goes to the backend
 * and is reverted if refused. A default session without a backend session keeps it in `early`
 * until `applyEarlySettings` is called after loading. A running session of the page's own passes
 * it to its agent, or is reset if the agent can't take it.
 */
import { normalizeSpeedTier } from '@shared/ai/speed-tier.ts'
import type { AiSession, AiSessionView } from '@shared/ai/session-records.ts'
import type { AiSessionSettingsUpdate } from '@shared/ai/session-spec.ts'
import { ASKS_FIRST } from '@shared/ai-modes.ts'
import { toErrorMessage } from '@shared/errors.ts'
import { dropAbsentFields } from '@shared/value-coercers.ts'
import { isOmpAgentId, modeForAgent } from '@/model/agents/agents.ts'
import { isAiSessionView, isSessionViewReply, type PageAiSession } from '@/model/ai/page-session.ts'
import { type ChosenSettings, chosenSettings } from '@/model/ai/models/pending-settings.ts'
import { isAskingPermissionMode, resolvePermissionMode } from '@/model/ai/models/permission-modes.ts'
import { getSpeedTierOptions } from '@/model/ai/models/speed-tiers.ts'
import { findAiBindingForSessionKey } from '@/model/ai/threads/find-thread-pane.ts'
import { allTabs } from '@/model/workspace/tabs/tab-lookup.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import type { AiContext } from '../ai-context.ts'
import { saveAiPaneLastSettings } from '../ai-storage.ts'

export interface SettingsChange extends AiSessionSettingsUpdate {
  followsDefaultProvider?: boolean
  /** The page made this change, not the user, so new panes don't use it as their default. */
  automatic?: boolean
}

export interface SessionSettings {
  /** Rejects if the backend refuses the change. The session then has its former settings again. */
  applyAiSessionSettings: (key: string, update: SettingsChange) => Promise<void>
  /** Changes settings like `applyAiSessionSettings`. If that fails, it doesn't reject: the session's error says why. */
  updateAiSessionSettings: (key: string, update: SettingsChange) => void
  applyEarlySettings: (key: string) => Promise<void>
  retryPendingAiSettings: (key: string, update: AiSessionSettingsUpdate) => Promise<void>
}

/**
 * Just the fields that a change of settings can touch, so that assigning them leaves the turns and
 * the status of the session alone.
 */
const settingsOf = (view: AiSessionView): Partial<AiSessionView> => {
  const { configOptions, effort, extendedContext, mode, model, pendingSettings, permissionMode } = view
  const { provider, speed } = view
  const chosen = { provider, model, effort, speed, mode, permissionMode, extendedContext }
  return { ...chosen, configOptions, pendingSettings }
}

export function createSessionSettings({ state, ai }: AiContext): SessionSettings {
  /**
   * Settings that were chosen while a thread was being loaded. They are applied afterwards, because the thread arrives with its
   * former ones.
   */
  const early = new Map<string, SettingsChange>()

  /** Sends the change to the backend, and reverts it if the backend refuses. */
  async function applyToThread(
    key: string,
    session: PageAiSession,
    update: AiSessionSettingsUpdate,
    before: Partial<AiSession>,
    restoreBindings: () => void,
  ): Promise<void> {
    try {
      const { threadId } = session
      const reply = await invokeBackend('update_ai_session_settings', { threadId, update })
      ai.applyView(reply)
      // Looked up again, because the session can be closed or replaced while the backend answers.
      const now = state.aiSessions[key]
      // Patches contain only fields that changed in the backend. If the backend kept its own value, only this reply tells the
      // page.
      if (isAiSessionView(now) && isSessionViewReply(reply) && reply.revision >= now.revision)
        Object.assign(now, settingsOf(reply))
    } catch (error) {
      const now = state.aiSessions[key]
      if (now) {
        // Puts back session and bindings together, as both were changed before the request. The
        // error is then passed on, so that the caller can show it.
        Object.assign(now, before)
        restoreBindings()
      }
      throw error
    }
  }

  // Tells the agent through its options and the backend through the session's spec, all at the
  // same time. If one call fails the promise rejects, but the others have been sent by then.
  async function applyToRuntime(
    session: PageAiSession,
    update: AiSessionSettingsUpdate,
    settable: { configId: string; value: string }[],
  ): Promise<void> {
    const sessionId = session.backendSessionId
    if (!sessionId || !Object.keys(update).length) return
    await Promise.all([
      ...settable.map(option => invokeBackend('set_ai_config_option', { sessionId, ...option })),
      invokeBackend('update_ai_session_spec', { sessionId, update }),
    ])
  }

  async function applyAiSessionSettings(key: string, update: SettingsChange): Promise<void> {
    const session = state.aiSessions[key]
    if (!session) return
    // Separates what concerns the page alone from the settings themselves, which may go to the
    // backend.
    const { followsDefaultProvider: followsNow, automatic, ...asked } = update
    // `seen` is what the change is compared with, and `before` further down holds the session's
    // own fields, to be restored if the backend refuses.
    const seen = chosenSettings(session)
    const { provider: oldProvider, mode: oldMode, model, effort, speed: oldSpeed } = session
    const { permissionMode: oldPermission, extendedContext, configOptions } = session
    const before = {
      provider: oldProvider,
      mode: oldMode,
      model,
      effort,
      speed: oldSpeed,
      permissionMode: oldPermission,
      extendedContext,
      configOptions,
    }

    const provider = asked.provider ?? session.provider
    // Asking for the provider that is already chosen is no switch, so options and permission mode
    // aren't translated then.
    const isOtherAgent = asked.provider !== undefined && asked.provider !== seen.provider
    // Agents have different names for their permission modes, so the mode is translated for the new agent.
    const offered = configOptions.length ? configOptions : state.agentConfigOptions[seen.provider]
    // If the old agent's mode asks before it acts, the new agent shall ask as well, whatever its
    // mode is called. A permission mode in the update itself takes precedence over this.
    const asksFirst = isOtherAgent && isAskingPermissionMode(offered, seen.permissionMode)
    const { permissionMode: wantedPermission = asksFirst ? ASKS_FIRST : seen.permissionMode } = asked
    const permissionMode = isOtherAgent
      ? resolvePermissionMode(provider, wantedPermission, state.agentConfigOptions[provider])
      : isOmpAgentId(provider)
        ? null
        : wantedPermission
    // Undefined means that a field wasn't asked for, whereas null is a value. `{ effort: null }`
    // removes the effort, and `{}` keeps the one that was seen.
    const next: ChosenSettings = {
      provider,
      mode: modeForAgent(provider, asked.mode ?? seen.mode),
      model: asked.model === undefined ? seen.model : asked.model,
      effort: asked.effort === undefined ? seen.effort : asked.effort,
      speed: asked.speed === undefined ? seen.speed : normalizeSpeedTier(asked.speed),
      permissionMode,
    }
    // Holds what differs from `seen`. With model `a` and effort `high`, asking for `a` and `low`
    // gives `{ effort: 'low' }`. The extended context is the exception besides the permission
    // mode: it is included whenever it was asked for.
    const changes: AiSessionSettingsUpdate = {
      ...(isOtherAgent && { provider }),
      ...(next.model !== seen.model && { model: next.model }),
      ...(next.effort !== seen.effort && { effort: next.effort }),
      ...(next.speed !== seen.speed && { speed: next.speed }),
      ...(next.mode !== seen.mode && { mode: next.mode }),
      // The person may choose the shown mode again to take back what they have allowed beyond it.
      ...((asked.permissionMode !== undefined || permissionMode !== seen.permissionMode) && {
        permissionMode,
      }),
      ...(asked.extendedContext !== undefined && { extendedContext: asked.extendedContext }),
    }

    // A session that isn't in any pane has no binding and counts as not following the default
    // provider.
    const binding = findAiBindingForSessionKey(allTabs(state), key)
    const followed = binding?.followsDefaultProvider === true
    const follows = followsNow ?? followed
    // Assigned before the backend is asked, so the page shows the choice at once. Undefined marks
    // a field that wasn't asked for. Mode and permission mode are also written on a switch of
    // agents, as the new agent may need others.
    Object.assign(
      session,
      dropAbsentFields({
        provider,
        mode: asked.mode !== undefined || isOtherAgent ? next.mode : undefined,
        model: asked.model,
        effort: asked.effort,
        speed: asked.speed === undefined ? undefined : next.speed,
        extendedContext: asked.extendedContext,
        permissionMode: isOtherAgent || asked.permissionMode !== undefined ? permissionMode : undefined,
      }),
    )
    // Used for the change as well as for its reversal. Not following is stored as null instead of
    // false.
    const writeBindings = (choices: ChosenSettings, isFollowing: boolean, extended: boolean) =>
      ai.updateSessionBindings(key, {
        ...choices,
        extendedContext: extended,
        followsDefaultProvider: isFollowing || null,
      })
    // Switching the following of the default provider on or off leaves `changes` empty but has to
    // reach the binding, too.
    if (Object.keys(changes).length || follows !== followed) {
      writeBindings(next, follows, session.extendedContext)
      ai.broadcastPromptState(session)
    }
    // Becomes the default for new panes only if the user made the choice in a conversation that is
    // still empty. While a thread is loading, its turns may just not have arrived yet.
    if (!automatic && !session.recovering && !session.turns.length)
      saveAiPaneLastSettings({
        ...next,
        extendedContext: session.extendedContext,
        target: session.target,
        followsDefaultProvider: follows,
      })

    if (isAiSessionView(session)) {
      // These options belong to the former agent. `before` still has them, so a refusal brings
      // them back.
      if (isOtherAgent) session.configOptions = []
      await applyToThread(key, session, changes, before, () =>
        writeBindings(seen, followed, before.extendedContext),
      )
      return
    }
    // There is no agent to tell yet. Successive choices are merged, the later one winning: `{
    // model: 'a' }` and then `{ effort: 'low' }` are applied together after loading.
    if (session.purpose === 'default' && !session.backendSessionId) {
      // Only the user's choices are applied after the thread is loaded. Automatic changes are based on provisional settings.
      if (!automatic) early.set(session.threadId, { ...early.get(session.threadId), ...update })
      if (isOtherAgent) session.configOptions = []
      return
    }
    // Searches the options as they were before the change, which are those of the running agent.
    const optionOf = (category: string) => configOptions.find(option => option.category === category)
    const [modelOption, effortOption] = [optionOf('model'), optionOf('thought_level')]
    // A model of null can't be sent as the value of an option, so going back to no model needs a
    // reset. An effort of null doesn't: it is left out of the options below and reaches the
    // backend through the spec.
    const canTakeModel = !('model' in changes) || (!!modelOption && next.model !== null)
    const canTakeEffort = !('effort' in changes) || !!effortOption
    // The running session can't be switched in place. Its options are cleared only if the agent
    // changes, since the same agent offers them again.
    if (isOtherAgent || !canTakeModel || !canTakeEffort) {
      ai.resetBackendSession(session, { clearConfigOptions: isOtherAgent })
      return
    }
    const speeds = 'speed' in changes ? getSpeedTierOptions(configOptions) : null
    const tier = speeds?.tiers.find(({ id }) => id === next.speed)
    // The checks above guarantee what `!` asserts: if the model or effort changed, its option
    // exists, and the model isn't null. A speed without a matching tier goes into the spec alone.
    await applyToRuntime(session, changes, [
      ...('model' in changes ? [{ configId: modelOption!.id, value: next.model! }] : []),
      ...('effort' in changes && next.effort !== null
        ? [{ configId: effortOption!.id, value: next.effort }]
        : []),
      ...(speeds && tier ? [{ configId: speeds.configId, value: tier.value }] : []),
    ])
  }

  // Shows the reason in the session if it still exists. `errorRecovery` is cleared, so that no
  // recovery from an earlier error is offered for this one.
  function failed(key: string, error: unknown): void {
    console.warn('[ai-session] update settings failed:', error)
    const session = state.aiSessions[key]
    if (session) Object.assign(session, { error: toErrorMessage(error), errorRecovery: null })
  }

  return {
    applyAiSessionSettings,
    // Sends the update without touching the page's fields or bindings first, so there is nothing
    // to revert. A failure rejects, and the caller has to handle it.
    async retryPendingAiSettings(key, update) {
      const threadId = state.aiSessions[key]?.threadId
      if (!threadId) return
      const change = { threadId, update: dropAbsentFields(update) }
      ai.applyView(await invokeBackend('update_ai_session_settings', change))
    },
    updateAiSessionSettings(key, update) {
      applyAiSessionSettings(key, update).catch((error: unknown) => failed(key, error))
    },
    async applyEarlySettings(key) {
      const threadId = state.aiSessions[key]?.threadId ?? ''
      const update = early.get(threadId)
      // Deleted before the change is applied. If the session still has no backend session,
      // `applyAiSessionSettings` stores the change anew, and deleting it afterwards would lose it.
      early.delete(threadId)
      if (update) await applyAiSessionSettings(key, update).catch((error: unknown) => failed(key, error))
    },
  }
}

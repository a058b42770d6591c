import { baseAgentId } from '@shared/agent-ids.ts'
import type { AgentConfigOption, AvailableCommand } from '@shared/ai/agent-options.ts'
import type { PaneContext } from '@shared/ai/prompt-records.ts'
import type { ComposerDraft } from '@shared/ai/session-records.ts'
import type { AgentInfo } from '@shared/contract/agents.ts'
import { dropAbsentFields, isPlainRecord } from '@shared/value-coercers.ts'
import type { AiBinding } from '@shared/workspace/pane-binding-types.ts'
import { isAgentAvailable } from '@/model/agents/agents.ts'
import type { AppState } from '@/model/app/app-state.ts'
import { normalizeModelId } from '@/model/ai/models/models.ts'
import {
  isAutoAcceptPermissionMode,
  permissionModeFor,
  permissionModeOptions,
} from '@/model/ai/models/permission-modes.ts'
import { parsePaneContextPayload } from '@/model/ai/prompt/pane-contexts.ts'
import type { AiAreaState } from '@/model/ai/state.ts'

export interface AiPaneLastSettings {
  /** The agent without an account. That comes from the project, which may belong to another client. */
  provider?: string
  model?: string | null
  effort?: string | null
  speed?: string | null
  mode?: 'agent' | 'plan'
  permissionMode?: string | null
  extendedContext?: boolean
  target?: 'local' | 'newWorktree'
  followsDefaultProvider?: boolean
}

const LAST_SETTINGS = 'velmora:aiPaneLastSettings'
const CONFIG_OPTIONS = 'velmora:agentConfigOptions'
const AGENTS = 'velmora:listedAgents'
const COMMANDS = 'velmora:agentAvailableCommands'

// Reads a value that the browser has stored. If that fails, the page works without it.
function read(key: string): unknown {
  try {
    return JSON.parse(localStorage.getItem(key) ?? 'null')
  } catch {
    return null
  }
}
function write(key: string, value: unknown): void {
  try {
    localStorage.setItem(key, JSON.stringify(value))
  } catch {}
}

/** Deletes the prompts that earlier versions kept in the browser, where they outlasted a deleted thread. */
export function dropFormerHistories(): void {
  try {
    for (const key of ['velmora:aiPanePromptHistory', 'velmora:aiPanePromptHistories'])
      localStorage.removeItem(key)
  } catch {}
}

const STOP_KEY_HINTS = 'velmora:stopKeyHints'
const MAX_STOP_KEY_HINTS = 5
/** Tells if the person should be shown the key that stops an agent. True the first few times. */
export function takeStopKeyHint(): boolean {
  const shown = Number(read(STOP_KEY_HINTS)) || 0
  if (shown < MAX_STOP_KEY_HINTS) write(STOP_KEY_HINTS, shown + 1)
  return shown < MAX_STOP_KEY_HINTS
}

const UNSAVED_DRAFTS = 'velmora:unsavedPromptDrafts'
/**
 * Composer text that the backend hasn't confirmed. `over` lists the texts before it, which the backend's composer may still
 * contain.
 */
export interface UnsavedDraft extends Pick<ComposerDraft, 'document' | 'text'> {
  over: readonly string[]
  /** How many prompts with this text the thread had when the draft was stored. If it has more now, the text was sent. */
  said: number
}
const readUnsavedDrafts = (): Record<string, UnsavedDraft> => {
  const stored = read(UNSAVED_DRAFTS)
  return isPlainRecord(stored) ? (stored as Record<string, UnsavedDraft>) : {}
}
/** Keeps the draft in the browser, because phones reload pages by themselves, even offline. Null deletes it. */
export function storeUnsavedDraft(threadId: string, draft: UnsavedDraft | null): void {
  const { [threadId]: before, ...others } = readUnsavedDrafts()
  if (draft) write(UNSAVED_DRAFTS, { ...others, [threadId]: draft })
  else if (before) write(UNSAVED_DRAFTS, others)
}
export function takeUnsavedDraft(threadId: string): UnsavedDraft | null {
  const { [threadId]: draft } = readUnsavedDrafts()
  storeUnsavedDraft(threadId, null)
  return draft ?? null
}

const SENT_CONTEXTS = 'velmora:sentPromptContexts'
const MAX_SENT_CONTEXTS = 40
/**
 * Loads the texts that pills in sent prompts stand for, such as selected output. The backend's threads don't store these texts,
 * so the page does.
 */
export function loadSentContexts(): PaneContext[] {
  const stored = read(SENT_CONTEXTS)
  return Array.isArray(stored) ? stored.flatMap(one => parsePaneContextPayload(one) ?? []) : []
}
export function storeSentContexts(contexts: readonly PaneContext[]): void {
  if (!contexts.length) return
  const others = loadSentContexts().filter(({ id }) => contexts.every(context => context.id !== id))
  write(SENT_CONTEXTS, [...others, ...contexts].slice(-MAX_SENT_CONTEXTS))
}

export function dropSentContexts(ids: readonly string[]): void {
  const all = loadSentContexts()
  const others = all.filter(({ id }) => !ids.includes(id))
  if (others.length < all.length) write(SENT_CONTEXTS, others)
}

export function loadAiPaneLastSettings(): AiPaneLastSettings | null {
  const stored = read(LAST_SETTINGS)
  if (!isPlainRecord(stored)) return null
  const { provider } = stored
  const agent = typeof provider === 'string' && { provider: baseAgentId(provider) }
  return { ...stored, ...agent, model: normalizeModelId(stored.model) }
}
export function preferredAgent({
  defaultAiProvider,
}: AppState['settings']): Pick<AiBinding, 'provider' | 'followsDefaultProvider'> {
  const last = loadAiPaneLastSettings()
  return last?.provider && !last.followsDefaultProvider
    ? { provider: last.provider }
    : { provider: defaultAiProvider, followsDefaultProvider: true }
}
/** Returns the model with which an agent was used last, or else the default one. */
export function usualModel(
  { defaultAiModel, defaultAiProvider }: AppState['settings'],
  provider: string,
): string | null {
  const last = loadAiPaneLastSettings()
  if (last?.provider === baseAgentId(provider)) return last.model ?? null
  return provider === defaultAiProvider ? normalizeModelId(defaultAiModel) : null
}
export function usualPermissionMode(
  { agentConfigOptions, settings }: Pick<AppState, 'agentConfigOptions' | 'settings'>,
  provider: string,
): string | null {
  const offered = agentConfigOptions[provider]
  const chosen = permissionModeFor(settings.aiDefaultPermissionModes, provider, offered)
  const last = loadAiPaneLastSettings()?.permissionMode ?? null
  // New threads use the last permission mode, but never full access: that is granted to a single thread.
  const option =
    last && (permissionModeOptions(offered).find(({ value }) => value === last) ?? { value: last })
  return chosen ?? (option && isAutoAcceptPermissionMode(option) ? null : last)
}
export function saveAiPaneLastSettings(settings: AiPaneLastSettings): void {
  write(LAST_SETTINGS, { ...loadAiPaneLastSettings(), ...dropAbsentFields(settings) })
}

/** Loads the options and commands that agents last reported. Composers show them before an agent runs. */
export function loadAgentCaches(): Pick<AiAreaState, 'agentConfigOptions' | 'agentAvailableCommands'> {
  const lists = <T>(key: string) => {
    const stored = read(key)
    const entries = Object.entries(isPlainRecord(stored) ? stored : {}).filter(([, list]) =>
      Array.isArray(list),
    )
    return Object.fromEntries(entries) as Record<string, T[]>
  }
  return {
    agentConfigOptions: lists<AgentConfigOption>(CONFIG_OPTIONS),
    agentAvailableCommands: lists<AvailableCommand>(COMMANDS),
  }
}
export const saveAgentConfigOptions = ({ agentConfigOptions }: AiAreaState): void =>
  write(CONFIG_OPTIONS, agentConfigOptions)
export const saveAgentAvailableCommands = ({ agentAvailableCommands }: AiAreaState): void =>
  write(COMMANDS, agentAvailableCommands)

/** Loads the agents of the last start. Threads show their names until the current list is loaded. */
export function loadListedAgents(): AgentInfo[] {
  const stored = read(AGENTS)
  const isAgent = (one: unknown): one is AgentInfo =>
    isPlainRecord(one) && typeof one.id === 'string' && typeof one.name === 'string'
  return Array.isArray(stored) ? stored.filter(isAgent) : []
}
export const saveListedAgents = (agents: readonly AgentInfo[]): void =>
  write(AGENTS, agents.filter(isAgentAvailable))

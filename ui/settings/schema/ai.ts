/*
 * Builds the schema entries for agents, their models and related tools. An entry joins a default
 * and a section with a `normalize` function that turns an unknown value into a usable one, and
 * some add a `submit` step, such as trimming. The entries here with portability 'secret' also
 * carry `exportValue` and `importValue`, which work as a pair, so a change to one affects the
 * other.
 */
import { DEFAULT_AGENT_ID } from '@shared/agent-ids.ts'
import { mapRecord, trimmedOrAbsent } from '@shared/value-coercers.ts'
import { choice, off, on, text, texts, unchecked } from '../rules.ts'
import type { SettingsEntries } from '../schema-engine.ts'
import {
  normalizeAgentProfileMap,
  normalizeAgentProfiles,
  normalizeCustomAgents,
  normalizeModelFavorites,
  normalizeModelRecents,
  normalizeRegistryAgents,
  restoreCustomAgentEnv,
  submitCustomAgents,
  withEnvOf,
  withoutEnv,
} from '../structured-values.ts'
import { normalizeMcpServers, restoreMcpServerSecrets, stripMcpServerSecrets } from '../values/mcp-servers.ts'
import { PANE_REUSE_POLICIES } from '../values/pane-policies.ts'
import { effort, provider } from './tasks.ts'

/**
 * One entry object serves many keys below, including those for providers and speeds. A change here
 * therefore reaches all of them.
 */
const model = text('default-models')

export const modelLists = {
  aiModelFavorites: { default: {}, section: 'ai', normalize: normalizeModelFavorites },
  aiModelRecents: { default: {}, section: 'ai', normalize: normalizeModelRecents },
} satisfies Partial<SettingsEntries>

/**
 * `satisfies` checks the keys and values but keeps the exact type of each entry. The entries for
 * semantic grouping and commit splitting take `provider` and `effort` from `tasks.ts`, so they
 * follow the rules for task agents.
 */
export const ai = {
  defaultAiProvider: {
    default: DEFAULT_AGENT_ID,
    section: 'default-models',
    // An empty string falls back to the default agent too. Other strings are kept as they are,
    // even if no agent has that id.
    normalize: raw => (typeof raw === 'string' && raw ? raw : DEFAULT_AGENT_ID),
  },
  defaultAiModel: model,
  defaultAiSpeed: model,
  aiDefaultPermissionModes: {
    default: {},
    section: 'default-models',
    // Keys are trimmed here, and blank ones are dropped by returning an empty list to `flatMap`.
    // If two keys are equal after trimming, such as 'x' and ' x ', the later one wins.
    normalize: raw =>
      Object.fromEntries(
        Object.entries(mapRecord(raw, trimmedOrAbsent)).flatMap(([id, mode]) =>
          id.trim() ? [[id.trim(), mode]] : [],
        ),
      ),
    portability: 'machine',
  },
  aiMaxTurns: unchecked<number | null>('threads', null),
  aiGoalMaxRetries: {
    default: 20,
    section: 'threads',
    // Accepts whole numbers from 0 to 4294967295. Others aren't moved to the nearest limit but
    // replaced: -1 and 2.5 both become 20, while 0 stays 0.
    normalize: raw =>
      typeof raw === 'number' && Number.isInteger(raw) && raw >= 0 && raw < 2 ** 32 ? raw : 20,
  },
  aiSystemPrompt: {
    default: '',
    section: 'threads',
    normalize: raw => (typeof raw === 'string' ? raw : ''),
    // Outer whitespace is removed only in this step. `normalize` keeps it.
    submit: value => value.trim(),
  },
  aiNextStepSuggestions: on('threads'),
  aiModelPickerCloseOnSelect: on('threads'),
  aiMonitors: on('threads'),
  touchEnterSends: off('threads'),
  aiBrowserTools: off('browser'),
  ompExecutablePath: text('runtimes', { portability: 'machine' }),
  disabledAgents: {
    default: [],
    section: 'agents',
    normalize: texts,
    portability: 'machine',
    remoteWritable: false,
  },
  mcpServers: {
    default: [],
    section: 'skills-mcp',
    normalize: normalizeMcpServers,
    submit: normalizeMcpServers,
    portability: 'secret',
    exportValue: stripMcpServerSecrets,
    importValue: restoreMcpServerSecrets,
  },
  customAgents: {
    default: [],
    section: 'runtimes',
    normalize: normalizeCustomAgents,
    submit: submitCustomAgents,
    portability: 'secret',
    exportValue: withoutEnv,
    importValue: restoreCustomAgentEnv,
  },
  enabledRegistryAgents: {
    default: [],
    section: 'runtimes',
    normalize: normalizeRegistryAgents,
    portability: 'secret',
    exportValue: withoutEnv,
    importValue: withEnvOf,
  },
  agentAccountDefaults: {
    default: {},
    section: 'runtimes',
    normalize: raw => normalizeAgentProfileMap(raw),
    portability: 'machine',
  },
  agentProfiles: {
    default: [],
    section: 'runtimes',
    normalize: normalizeAgentProfiles,
    // Profiles with a blank name are dropped, and the others are copied with a trimmed name, so
    // the submitted objects aren't modified. Equal names are not merged.
    submit: profiles =>
      profiles.filter(({ name }) => name.trim()).map(one => ({ ...one, name: one.name.trim() })),
    portability: 'secret',
    exportValue: withoutEnv,
    importValue: withEnvOf,
  },
  aiTitleProvider: model,
  aiTitleModel: model,
  aiCompletionProvider: model,
  aiCompletionModel: model,
  terminalCommandSuggestionProvider: model,
  terminalCommandSuggestionModel: model,
  automationModifyProvider: model,
  automationModifyModel: model,
  appAiPromptProvider: model,
  appAiPromptModel: model,
  prSemanticGroupingProvider: provider,
  prSemanticGroupingModel: model,
  prSemanticGroupingEffort: effort,
  gitCommitSplitProvider: provider,
  gitCommitSplitModel: model,
  gitCommitSplitEffort: effort,
  aiReuseProjectPane: choice('threads', PANE_REUSE_POLICIES, 'sameProject'),
} satisfies Partial<SettingsEntries>

/*
 * Builds the search rows for the settings pages about agents, models, threads and AI usage. Most
 * rows are written as short tuples of an id part, a label and either one setting key or an object
 * with details, which `entryRows` expands for a page and section. The rows for single actions are
 * generated from the list of agent purposes instead. The labels, descriptions and keywords are
 * what the search looks through, and the keys tie a row to the settings it edits.
 */
import { agentPurposeKeys, aiAgentPurposes } from '../../agent-purposes.ts'
import { makeSettingsFieldId, type SettingsSearchEntry } from '../entry.ts'
import { entryRows } from '../entry-rows.ts'

/**
 * The label "ACP registry" says nothing about the agents in it, so their names are keywords:
 * "codex" finds the row without a hit in its label.
 */
export const runtimesEntries = (): SettingsSearchEntry[] =>
  entryRows('runtimes', 'Runtimes', [
    [
      'registry-agents',
      'ACP registry',
      {
        keys: ['enabledRegistryAgents'],
        keywords: ['Claude Code', 'Codex', 'Gemini CLI', 'GitHub Copilot'],
        markerless: true,
      },
    ],
    ['omp-path', 'Oh My Pi executable', 'ompExecutablePath'],
    ['custom-agents', 'Custom commands', { keys: ['customAgents'], markerless: true }],
    ['accounts', 'Accounts', { keys: ['agentProfiles', 'agentAccountDefaults'], markerless: true }],
  ])

/**
 * "Import agents" is an action and names no setting, so it can be found by its words but not by a
 * setting key.
 */
export const agentsEntries = (): SettingsSearchEntry[] =>
  entryRows('agents', null, [
    ['list', 'Agents', { keys: ['disabledAgents'], markerless: true }],
    ['import', 'Import agents'],
  ])

/**
 * The generated rows use the same section, "Per action", as the handwritten one before them, so
 * grouped results show them together. `slice(1)` leaves out the first purpose, so the order of
 * `aiAgentPurposes` matters: a purpose moved to the front would lose its row. The prefix "task-"
 * is part of the ids.
 */
export const defaultModelsEntries = (): SettingsSearchEntry[] => [
  ...entryRows('default-models', 'Models', [
    [
      'default-agent',
      'Default agent',
      {
        keys: ['defaultAiProvider', 'defaultAiModel', 'defaultAiSpeed'],
        description: 'New threads use it, and every action below that is set to “Default”.',
      },
    ],
  ]),
  ...entryRows('default-models', 'Permission mode', [
    ['permission-modes', 'Permission mode', 'aiDefaultPermissionModes'],
  ]),
  ...entryRows('default-models', 'Per action', [['task-models', 'Per action']]),
  ...aiAgentPurposes.slice(1).map(purpose => ({
    id: makeSettingsFieldId('default-models', purpose.id, 'task-'),
    tab: 'default-models',
    section: 'Per action',
    label: purpose.label,
    description: purpose.description,
    keywords: ['Agent', 'Model'],
    keys: agentPurposeKeys(purpose),
  })),
]

/**
 * Only the row for MCP servers is tied to a setting. "Skills" is there so that a search can lead
 * to that part of the page.
 */
export const skillsMcpEntries = (): SettingsSearchEntry[] =>
  entryRows('skills-mcp', null, [
    ['skills', 'Skills'],
    ['mcp-servers', 'MCP servers', { keys: ['mcpServers'], markerless: true }],
  ])

/**
 * The id part "access" and the key `aiBrowserTools` are independent: the first identifies the row,
 * the second the setting.
 */
export const browserEntries = (): SettingsSearchEntry[] =>
  entryRows('browser', 'Agents', [
    [
      'access',
      'Allow without asking',
      {
        keys: ['aiBrowserTools'],
        description:
          'Let agents open, read, click through and screenshot browser panes. Off, each thread asks before its first browser action, and before it uses a page that you have opened.',
      },
    ],
  ])

/**
 * Descriptions are searched and highlighted as well. "dropdown", for example, finds "Close model
 * picker after selecting" through its description, ranked below rows with the word in their label.
 * Changing a text here therefore changes what users can find.
 */
export const threadsEntries = (): SettingsSearchEntry[] => [
  ...entryRows('threads', 'Sessions', [
    ['system-prompt', 'System prompt', { keys: ['aiSystemPrompt'], keywords: ['instructions'] }],
    [
      'goal-retries',
      'Goal retries',
      { keys: ['aiGoalMaxRetries'], description: 'Consecutive failures to retry. 0 disables retries.' },
    ],
    [
      'next-step-suggestions',
      'Next-step suggestions',
      {
        keys: ['aiNextStepSuggestions'],
        description: 'After a turn, the agent recaps and suggests your next step',
      },
    ],
    [
      'model-picker-close',
      'Close model picker after selecting',
      {
        keys: ['aiModelPickerCloseOnSelect'],
        description: 'Otherwise the dropdown stays open and focus moves to the effort options',
      },
    ],
    [
      'monitors',
      'Agent monitors',
      { keys: ['aiMonitors'], description: 'Agents can wait for app events and be woken when they happen' },
    ],
    [
      'touch-enter-sends',
      'Enter sends on touch devices',
      { keys: ['touchEnterSends'], description: 'Otherwise Enter adds a new line and the send button sends' },
    ],
    ['max-turns', 'Max agent turns', 'aiMaxTurns'],
  ]),
  ...entryRows('threads', 'Threads', [
    [
      'recent-threads',
      'Recent threads shown',
      { keys: ['aiMaxRecentThreads'], description: 'Per project in the Explorer, before “Show more”.' },
    ],
    [
      'open-threads',
      'When opening threads',
      { keys: ['aiReuseProjectPane'], description: 'A pane already showing the thread still wins.' },
    ],
  ]),
]

/**
 * One row can stand for several settings: a change to any of the three budget keys leads to "Daily
 * budgets and weekly cap". `aiUsageInbox` and `aiUsageSystemNotification` also belong to rows of
 * the inbox page, but this page is listed earlier in the registry, so its rows give them their
 * names.
 */
export const aiUsageEntries = (): SettingsSearchEntry[] => [
  ...entryRows('ai-usage', 'Tracked providers', [
    ['tracked-providers', 'Tracked providers', { keys: ['aiUsageTrackedProviders', 'aiUsageBarWindows'] }],
  ]),
  ...entryRows('ai-usage', 'Display', [
    ['rail-button', 'Show usage in the spaces rail', 'aiUsageRailButton'],
    ['show-used', 'Show used instead of left', 'aiUsageShowUsed'],
    ['bar-colors', 'Bar colors', 'aiUsageBarColors'],
  ]),
  ...entryRows('ai-usage', 'Thresholds', [
    ['low-percent-left', 'Low under', { keys: ['aiUsageLowPercentLeft'], unit: '% left' }],
    ['critical-percent-left', 'Critical under', { keys: ['aiUsageCriticalPercentLeft'], unit: '% left' }],
    ['inbox', 'Add to Inbox', 'aiUsageInbox'],
    ['system-notification', 'System notification', 'aiUsageSystemNotification'],
  ]),
  ...entryRows('ai-usage', 'Budgets', [
    [
      'daily-budgets',
      'Daily budgets and weekly cap',
      { keys: ['aiUsageDailyBudgets', 'aiUsageWeeklyCap', 'aiUsageBudgetAction'] },
    ],
  ]),
]

/**
 * Without at least one row a page can't turn up in the results. The label of the page is searched
 * with each row, so its name finds this one too.
 */
export const monitorsEntries = (): SettingsSearchEntry[] =>
  entryRows('monitors', null, [['list', 'Monitors']])
export const archivedThreadsEntries = (): SettingsSearchEntry[] =>
  entryRows('archived-threads', null, [['threads', 'Archived threads']])

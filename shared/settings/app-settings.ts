/*
 * Describes the user's configuration purely as types, so nothing here checks stored values at
 * runtime. `AppSettings` joins the groups below into one record, which is why a setting's name
 * must be unique across all of them: the same name with different types doesn't compile, and with
 * the same type both groups would silently share one value. Being flat also matters to
 * `mergeSettings`, which decides for each top-level key whether the page may have changed it.
 */
import type { AiEffortLevel } from '../ai-modes.ts'
import type { ExplorerTreeLayout } from '../explorer-trees.ts'
import type { ForgeAccountRef } from '../forge-refs.ts'
import type {
  AgentProfile,
  CustomAgent,
  GlobalVariable,
  McpServer,
  RegistryAgentSelection,
  RemoteControlPermissions,
} from './agent-settings.ts'
import type { InboxCategory, NotificationSettings } from './notification-settings.ts'
import type { TaskSettings } from './task-settings.ts'

type Side = 'left' | 'right'
type Text = string | null
/** Values by the id of an agent, a project or a kind of pane. */
type ById<T> = Record<string, T>

/**
 * A `Record` over a union allows no gaps, so all five states need a colour.
 */
export type StatusColors = Record<'idle' | 'running' | 'succeeded' | 'failed' | 'stopped', string>
export type ColorScheme = 'dark' | 'light' | 'system'
export type NeutralTone = 'cold' | 'neutral' | 'warm'
/**
 * Shared by the settings for AI panes, git panes and extensions, so a new value has to be handled
 * for all three.
 */
export type PaneReusePolicy = 'never' | 'focusedThenFirst' | 'sameProject'
export type WindowControlMode = 'auto' | 'macos' | 'gnome' | 'windows'
export type WindowControlVisibility = 'auto' | 'all' | 'close-only'
/**
 * One shape for all providers: `url`, `owner` and `repo` are present whatever `provider` is, so
 * the type doesn't tell which of them count.
 */
export interface UpdateSettings {
  enabled: boolean
  provider: 'official' | 'generic' | 'github'
  url: string
  owner: string
  repo: string
  checkIntervalHours: number
}
export interface WorktreeCopyPatterns {
  allProjects: string[]
  projectOverrides: ById<string[]>
}

interface AppearanceSettings {
  environmentsUi: 'sidePane' | 'explorer' | 'both'
  primaryColor: string
  neutralTone: NeutralTone
  windowTextureOpacity: number
  /**
   * The type allows only the number 1. Assigning another number or `true` doesn't compile.
   */
  brandMigration: 1
  colorScheme: ColorScheme
  aiGenerationAnimationsEnabled: boolean
  statusColors: StatusColors
  statusIconStyle: 'orvo' | 'lucide'
  tabStripPosition: 'top' | Side
  spacesFilterTabs: boolean
  inactivePaneOpacity: number
  animateActivePaneBorder: boolean
  explorerSide: Side
  railButtonsHidden: string[]
  projectRailSide: Side
  /**
   * Two of the values name a side outright and two only a relation, so this can't be used as a
   * `Side` before it is resolved.
   */
  pinnedRailSide: 'opposite' | 'same' | Side
  pinnedRailNarrowBehavior: 'autoHide' | 'squeeze'
  tabRailCollapsed: boolean
  interfaceZoom: number
  dimWindowOnBlur: boolean
  windowVibrancy: boolean
}
interface TerminalSettings {
  terminalBlocksEnabled: boolean
  /** Uses the plain terminal, which screen readers can read. */
  terminalScreenReader: boolean
  terminalScrollbackLines: number
  terminalShellCtrlKeys: boolean
  terminalCommandHistoryEnabled: boolean
  terminalCommandHistoryMaxEntries: number
  terminalCommandHistoryScope: 'runtime' | 'project' | 'global'
  terminalFoldLiveLine: boolean
  terminalLinkEditor: string
  cloudflaredExecutablePath: Text
  cloudflareTunnelGracePeriodSeconds: number
}
interface GeneralSettings {
  updates: UpdateSettings
  launchAtLogin: boolean
  autoRescanProjectScripts: boolean
  projectAutoRescanOverrides: ById<boolean>
  glanceEnabled: boolean
  glanceByDefault: boolean
  glancePromoteTarget: 'newWorkspace' | 'currentWorkspace'
  explorerDefaultVisibleItems: number
  explorerAutoReveal: 'off' | 'on' | 'switch-tab'
  artifactOpenMode: 'split' | 'tab'
  libraryRecentArtifactCount: number
  explorerPanelLayout: ExplorerTreeLayout
  globalVariables: GlobalVariable[]
  windowControlMode: WindowControlMode
  windowControlVisibility: WindowControlVisibility
  inactiveTabCacheSize: number
  onboardingTutorialSeen: boolean
  onboardingSetupDone: boolean
  /**
   * An entry can be `null`, which is a different state from an id without an entry. Reading with
   * `??` would treat both alike.
   */
  keyboardShortcuts: ById<string | null>
}
/**
 * Generates twelve keys: three steps times `Provider`, `Model` and `Speed` give nine texts, such
 * as `taskPlanningProvider`, and each step gets an effort, such as `taskReviewEffort`. The effort
 * stands apart because its values are an `AiEffortLevel` instead of free text. `AppSettings` can
 * extend this mapped type because the compiler knows all its keys.
 */
type TaskStepSettings = {
  [K in `task${'Planning' | 'Implementation' | 'Review'}${'Provider' | 'Model' | 'Speed'}`]: Text
} & { [K in `task${'Planning' | 'Implementation' | 'Review'}Effort`]: AiEffortLevel | null }
interface AiSettings {
  aiModelFavorites: ById<string[]>
  aiModelRecents: ById<string[]>
  aiMaxRecentThreads: number
  aiMaxTurns: number | null
  aiGoalMaxRetries: number
  aiSystemPrompt: string
  aiNextStepSuggestions: boolean
  aiModelPickerCloseOnSelect: boolean
  aiMonitors: boolean
  touchEnterSends: boolean
  aiBrowserTools: boolean
  aiReuseProjectPane: PaneReusePolicy
  /**
   * Also decides which agent of the catalogue is enabled as long as `enabledRegistryAgents` was
   * never stored: `enabledRegistryAgentsOf` then returns this id, or the default agent's if this
   * is empty, unless that agent is built in.
   */
  defaultAiProvider: string
  defaultAiModel: Text
  defaultAiSpeed: Text
  aiDefaultPermissionModes: ById<string>
  aiTitleProvider: Text
  aiTitleModel: Text
  aiCompletionProvider: Text
  aiCompletionModel: Text
  terminalCommandSuggestionProvider: Text
  terminalCommandSuggestionModel: Text
  automationModifyProvider: Text
  automationModifyModel: Text
  appAiPromptProvider: Text
  appAiPromptModel: Text
  prSemanticGroupingProvider: Text
  prSemanticGroupingModel: Text
  prSemanticGroupingEffort: AiEffortLevel | null
  gitCommitSplitProvider: Text
  gitCommitSplitModel: Text
  gitCommitSplitEffort: AiEffortLevel | null
  ompExecutablePath: Text
  disabledAgents: string[]
  mcpServers: McpServer[]
  customAgents: CustomAgent[]
  /**
   * An empty list is a choice of no agents and must not be turned into a missing one, for which
   * `enabledRegistryAgentsOf` falls back to the default agent.
   */
  enabledRegistryAgents: RegistryAgentSelection[]
  agentAccountDefaults: ById<Record<string, string>>
  agentProfiles: AgentProfile[]
}
interface AiUsageSettings {
  aiUsageTrackedProviders: string[] | null
  aiUsageBarWindows: ById<string>
  /**
   * All three keys are required, but each colour may be `null`.
   */
  aiUsageBarColors: Record<'ok' | 'low' | 'critical', Text>
  aiUsageShowUsed: boolean
  aiUsageRailButton: boolean
  /**
   * Counts what is left, not what is used: 20 here is reached at 80 percent used. The critical
   * limit is therefore meant to be the smaller number.
   */
  aiUsageLowPercentLeft: number
  aiUsageCriticalPercentLeft: number
  aiUsageDailyBudgets: ById<number>
  aiUsageWeeklyCap: number | null
  aiUsageBudgetAction: 'notify' | 'askFirst' | 'block'
  aiUsageInbox: boolean
  aiUsageSystemNotification: boolean
}
interface NotificationKeys {
  /**
   * Complete, unlike the record for projects in the next line: a category added to `InboxCategory`
   * needs a value here, whereas a project may leave it out.
   */
  inboxSources: Record<InboxCategory, boolean>
  inboxProjectSources: ById<Partial<Record<InboxCategory, boolean>>>
  projectNotificationInheritedRows: ById<string[]>
  notifications: NotificationSettings
  /**
   * Together with the next two, the general counterpart of `AiNotifications`, which a project's
   * override holds as one record.
   */
  aiNotifyOnSessionComplete: boolean
  aiNotifyOnPermissionRequest: boolean
  aiNotifyOnError: boolean
  aiAgentNotifications: boolean
}
interface DiskSpaceSettings {
  diskSpaceNotifyLow: boolean
  diskSpaceNotifyCritical: boolean
  diskSpaceNotifySweepResults: boolean
  diskSpaceCleanOnFinish: boolean
  diskSpaceCleanOnFinishKeepHours: number
  diskSpaceRemoveFinishedWorktrees: boolean
  diskSpaceRemoveFinishedKeepHours: number
  diskSpaceSweeper: boolean
  diskSpaceCheckIntervalMinutes: number
  diskSpaceSoftPercent: number
  diskSpaceSoftCapGb: number
  diskSpaceHardPercent: number
  diskSpaceHardCapGb: number
  /**
   * Hours here, but minutes in the next line. To compare the two, 2 hours have to become 120
   * minutes.
   */
  diskSpaceSoftIdleHours: number
  diskSpaceHardIdleMinutes: number
  diskSpaceEcosystems: ById<unknown>
  diskSpaceCustomPatterns: string[]
  diskSpaceNeverTouch: string[]
  diskSpaceExternalAllowlist: string[]
  diskSpaceWarnBelowGb: number
  diskSpaceSharedCargoTarget: 'perProject' | 'perTask' | 'off'
  diskSpaceProjectBuild: boolean
  diskSpaceProjectBuildIdleDays: number
  diskSpaceProjectBuildExcludedKinds: string[]
  diskSpaceProjectBuildExcludedProjects: string[]
  diskSpaceWorktreeCap: boolean
  diskSpaceWorktreeCapGb: number
  diskSpaceReflinkCopy: boolean
  diskSpaceRailButton: 'always' | 'whenLow'
}
interface LabSettings {
  diskSpaceUi: boolean
  acpV2: boolean
  pipelinesRail: boolean
  extensionsEnabled: boolean
  extensionPaneReuse: ById<PaneReusePolicy>
  extensionsDeveloperMode: boolean
  mobilePreview: boolean
}
interface GitSettings {
  gitAutoFetchEnabled: boolean
  pullRequestPollIntervalMinutes: number
  gitAutoFetchIntervalMinutes: number
  gitMaxRecentCommits: number
  gitShowMoreCommitsRow: boolean
  gitArchiveThreadsOnEnvRemoval: boolean
  gitClonePreferredCliAccount: ForgeAccountRef | null
  gitCloneParentDirectory: Text
  gitWorktreeParentDirectory: Text
  gitWorktreeCopyPatterns: WorktreeCopyPatterns
  gitCommitMessageProvider: Text
  gitCommitMessageModel: Text
  gitReuseProjectPane: PaneReusePolicy
  gitDiffViewMode: 'unified' | 'split'
  gitStashIncludeUntracked: boolean
  defaultWorkspaceTemplateBehavior: 'auto' | 'confirmModal' | 'confirmToast' | 'disabled'
  defaultWorkspaceTemplatePanePolicies: ById<'apply' | 'skip'>
  remoteControlBaseDirectory: Text
  /**
   * Needs a value for each name in `REMOTE_CONTROL_PERMISSIONS`, so a permission added there must
   * be set wherever this record is built.
   */
  remoteControlPermissions: RemoteControlPermissions
}

/** All user-editable configuration: one flat record, but for `tasks`. */
export interface AppSettings
  extends
    AppearanceSettings,
    TerminalSettings,
    GeneralSettings,
    TaskStepSettings,
    AiSettings,
    AiUsageSettings,
    NotificationKeys,
    DiskSpaceSettings,
    LabSettings,
    GitSettings {
  /**
   * Nested, so names inside it, such as `projectOverrides`, can't clash with the flat settings.
   */
  tasks: TaskSettings
}

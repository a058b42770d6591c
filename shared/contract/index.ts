/*
 * Merges the command and event maps of the separate areas into two interfaces, and derives from
 * them the types for a typed call or subscription. A name picked from the merged map selects its
 * entry, and the entry gives the payload and result types. Everything here is types, so nothing
 * remains at run time. An area's entries count only once its interface is in the matching
 * `extends` list.
 */
import type { AgentDefinitionCommands, AgentDefinitionEvents } from './agent-definitions.ts'
import type { AgentToolCommands, AgentToolEvents } from './agent-tools.ts'
import type { AgentsCommands, AgentsEvents } from './agents.ts'
import type { AiCommands, AiEvents } from './ai.ts'
import type { AiUsageCommands, AiUsageEvents } from './ai-usage.ts'
import type { AppCommands, AppEvents } from './app.ts'
import type { AssistantCommands } from './assistant.ts'
import type { AutomationsCommands, AutomationsEvents } from './automations.ts'
import type { CommitSplitCommands, CommitSplitEvents } from './commit-split.ts'
import type { DiskSpaceCommands, DiskSpaceEvents } from './disk-space.ts'
import type { ExtensionsCommands, ExtensionsEvents } from './extensions.ts'
import type { GitCommands, GitEvents } from './git.ts'
import type { InboxCommands, InboxEvents } from './inbox.ts'
import type { LibraryCommands, LibraryEvents } from './library.ts'
import type { MobileCommands, MobileEvents } from './mobile.ts'
import type { OnboardingCommands, OnboardingEvents } from './onboarding.ts'
import type { PullRequestsCommands, PullRequestsEvents } from './pull-requests.ts'
import type { ScreenshotCommands } from './screenshots.ts'
import type { TasksCommands, TasksEvents } from './tasks.ts'
import type { TerminalPromptCommands, TerminalPromptEvents } from './terminal-prompt.ts'
import type { TerminalsCommands, TerminalsEvents } from './terminals.ts'
import type { WorkspaceCommands, WorkspaceEvents } from './workspace.ts'
import type { WorktreeCopyCommands } from './worktree-copies.ts'

/** All commands that the page can send, and all events that the backend can report. */
export interface BackendCommands
  extends
    AgentDefinitionCommands,
    AgentToolCommands,
    AgentsCommands,
    AiCommands,
    AiUsageCommands,
    AppCommands,
    AssistantCommands,
    AutomationsCommands,
    CommitSplitCommands,
    DiskSpaceCommands,
    ExtensionsCommands,
    GitCommands,
    InboxCommands,
    LibraryCommands,
    MobileCommands,
    OnboardingCommands,
    PullRequestsCommands,
    ScreenshotCommands,
    TasksCommands,
    TerminalPromptCommands,
    TerminalsCommands,
    WorkspaceCommands,
    WorktreeCopyCommands {}

/**
 * Assistant, screenshots and worktree copies appear only among the commands. Names share one flat
 * space: two areas that declare the same event with different payload types cause a compile error
 * here.
 */
export interface BackendEvents
  extends
    AgentDefinitionEvents,
    AgentToolEvents,
    AgentsEvents,
    AiEvents,
    AiUsageEvents,
    AppEvents,
    AutomationsEvents,
    CommitSplitEvents,
    DiskSpaceEvents,
    ExtensionsEvents,
    GitEvents,
    InboxEvents,
    LibraryEvents,
    MobileEvents,
    OnboardingEvents,
    PullRequestsEvents,
    TasksEvents,
    TerminalPromptEvents,
    TerminalsEvents,
    WorkspaceEvents {}

export type CommandName = keyof BackendCommands
/**
 * Each entry must have a `payload` and a `result` member, or these lookups don't compile. For
 * `count_orphan_library_items`, the payload is null and the result is number.
 */
export type CommandPayload<N extends CommandName> = BackendCommands[N]['payload']
export type CommandResult<N extends CommandName> = BackendCommands[N]['result']
export type EventName = keyof BackendEvents
/**
 * Unlike a command, an event maps directly to its payload, without a wrapper:
 * `remote-devices:changed` gives null.
 */
export type EventPayload<N extends EventName> = BackendEvents[N]

/** What a node of an automation can be: its name, its icon, and what it does. */
const CATALOG = {
  manualTrigger: {
    label: 'Manual trigger',
    icon: 'mouse-pointer-click',
    description: 'Start this automation manually from the flow or the command palette.',
  },
  cronTrigger: {
    label: 'Cron trigger',
    icon: 'calendar-clock',
    description: 'Start this automation on a local schedule.',
  },
  scriptStatusTrigger: {
    label: 'Script status trigger',
    icon: 'activity',
    description: 'Start when a scanned script reaches a chosen status.',
  },
  aiThreadTrigger: {
    label: 'AI thread event',
    icon: 'bot',
    description:
      'Start when an AI thread of this project finishes a turn, fails, or waits for input. Seeds the thread for AI steps and notifications.',
  },
  appStartTrigger: {
    label: 'App start trigger',
    icon: 'power',
    description: 'Start this automation once when the app launches.',
  },
  pullRequestOpenedTrigger: {
    label: 'Pull request opened',
    icon: 'git-pull-request',
    description:
      'Start when someone opens a pull request on this project. Poll-driven, so timing is coarse (minutes, not seconds).',
  },
  pullRequestReviewRequestedTrigger: {
    label: 'Pull request review requested',
    icon: 'git-pull-request-arrow',
    description:
      'Start when your review is requested on a pull request. Poll-driven, so timing is coarse (minutes, not seconds).',
  },
  pullRequestChecksFailedTrigger: {
    label: 'Pull request checks failed',
    icon: 'git-pull-request-closed',
    description:
      'Start when checks go red on a pull request you opened. Poll-driven, so timing is coarse (minutes, not seconds).',
  },
  pullRequestMergedTrigger: {
    label: 'Pull request merged',
    icon: 'git-merge',
    description:
      'Start when a pull request you opened is merged by somebody else. Poll-driven, so timing is coarse (minutes, not seconds).',
  },
  pullRequestReviewSubmittedTrigger: {
    label: 'Pull request review submitted',
    icon: 'message-square-reply',
    description:
      'Start when somebody submits a review on a pull request you opened. Poll-driven, so timing is coarse (minutes, not seconds), and it only covers the pull requests the poller hydrates each tick.',
  },
  taskStatusTrigger: {
    label: 'Task status changed',
    icon: 'kanban',
    description:
      'Start when a task of this project moves to another status column, optionally from or to a given one. Seeds the task and the change.',
  },
  taskWorkflowTrigger: {
    label: 'Task workflow trigger',
    icon: 'circle-dot',
    description:
      "Run one step of a task's workflow for the chosen steps and sizes. Started by the task scheduler with the task variable; never fired by hand.",
  },
  runScriptAction: {
    label: 'Run script',
    icon: 'terminal',
    description: 'Run one scanned project script or a copied custom script.',
  },
  restartScriptAction: {
    label: 'Restart script',
    icon: 'refresh-cw',
    description: 'Restart one scanned project script.',
  },
  stopScriptAction: {
    label: 'Stop script',
    icon: 'square',
    description: 'Stop one running scanned project script.',
  },
  sendNotificationAction: {
    label: 'Send notification',
    icon: 'bell',
    description:
      'Notify you with a banner and a push, or attach the notification to an AI thread as an Inbox item.',
  },
  openAction: {
    label: 'Open',
    icon: 'external-link',
    description: 'Open a URL or file in the OS default app.',
  },
  runShellCommandAction: {
    label: 'Run shell command',
    icon: 'terminal-square',
    description: 'Run a shell command in the background, or open a pane.',
  },
  gitOperationAction: {
    label: 'Git operation',
    icon: 'git-branch',
    description: 'Run one git operation (commit, push, pull, sync, fetch, stage all).',
  },
  runAiPromptAction: {
    label: 'Run AI prompt',
    icon: 'sparkles',
    description: 'Create a persistent AI thread and send a prompt in the background.',
  },
  runCommandPaletteCommandAction: {
    label: 'Run command palette command',
    icon: 'command',
    description: 'Invoke any global command palette command.',
  },
  setVariableAction: {
    label: 'Set variable',
    icon: 'variable',
    description: 'Write a value to a named run variable. Supports {{var}} templates.',
  },
  waitForAiSessionAction: {
    label: 'Wait for AI session',
    icon: 'hourglass',
    description: 'Block until a referenced AI session finishes its current turn.',
  },
  continueAiThreadAction: {
    label: 'Continue AI thread',
    icon: 'message-circle-plus',
    description: 'Send a follow-up prompt to an existing AI thread.',
  },
  stopAiSessionAction: {
    label: 'Stop AI session',
    icon: 'circle-stop',
    description: 'Abort a streaming AI session.',
  },
  runAiStructuredOutputAction: {
    label: 'AI structured output',
    icon: 'braces',
    description: 'One-shot AI request returning JSON matching a schema, captured into a variable.',
  },
  branchAction: {
    label: 'Branch',
    icon: 'split',
    description: 'Branch the flow into "true" / "false" outputs based on a condition.',
  },
  forEachAction: {
    label: 'For each',
    icon: 'repeat',
    description:
      'Run the nodes after Each once per array item, several at a time, then continue from Done with every result.',
  },
  readGitDiffAction: {
    label: 'Read git diff',
    icon: 'file-diff',
    description: "Capture a project's git diff into a variable.",
  },
  readShellOutputAction: {
    label: 'Read shell output',
    icon: 'scroll-text',
    description: 'Run a shell command and capture stdout/stderr/exit-code.',
  },
  readScriptOutputAction: {
    label: 'Read script output',
    icon: 'scan-text',
    description: 'Snapshot the recent terminal output of a scanned script.',
  },
  readFileAction: {
    label: 'Read file',
    icon: 'file-text',
    description: 'Read a file relative to a project into a variable.',
  },
  writeFileAction: {
    label: 'Write file',
    icon: 'file-pen-line',
    description: 'Write templated content to a project-relative file.',
  },
  httpRequestAction: {
    label: 'HTTP request',
    icon: 'globe',
    description: 'Call an HTTP endpoint and capture status, headers, body, and parsed JSON.',
  },
  graphqlRequestAction: {
    label: 'GraphQL request',
    icon: 'network',
    description: 'POST a GraphQL request and capture the structured response.',
  },
  userDatabaseAction: {
    label: 'User database',
    icon: 'database',
    description: 'Select, insert, update, or delete app-managed JSON documents.',
  },
  kvStorageAction: {
    label: 'KV storage',
    icon: 'key-square',
    description: 'Get, set, delete, or list app-managed key/value entries.',
  },
  readTaskAction: {
    label: 'Read task',
    icon: 'file-search',
    description: "Capture a task, the workflow's by default, into a variable.",
  },
  updateTaskAction: {
    label: 'Update task',
    icon: 'square-pen',
    description: "Change a task's title, body or size.",
  },
  commentTaskAction: {
    label: 'Comment on task',
    icon: 'message-square-plus',
    description: "Add an AI comment to a task's timeline.",
  },
  createTaskAction: {
    label: 'Create task',
    icon: 'list-plus',
    description: 'Create a task in a project, by default in Backlog, and keep its reference in a variable.',
  },
  moveTaskAction: {
    label: 'Move task',
    icon: 'move-right',
    description:
      "Move a task, the workflow's by default, to another status column. A move into an AI column starts its step.",
  },
  completeTaskStepAction: {
    label: 'Complete task step',
    icon: 'circle-check-big',
    description: "Report the step's outcome (success, changes requested or failed) to the task scheduler.",
  },
} as const
export type AutomationNodeType = keyof typeof CATALOG

const TYPES = Object.keys(CATALOG) as AutomationNodeType[]
export const AUTOMATION_TRIGGER_TYPES: readonly AutomationNodeType[] = TYPES.filter(type =>
  type.endsWith('Trigger'),
)
export const AUTOMATION_ACTION_TYPES: readonly AutomationNodeType[] = TYPES.filter(type =>
  type.endsWith('Action'),
)

type Column = Readonly<Record<AutomationNodeType, string>>
const column = (key: 'label' | 'icon' | 'description') =>
  Object.fromEntries(TYPES.map(type => [type, CATALOG[type][key]])) as Column
export const automationNodeTypeLabels = column('label')
export const automationNodeTypeIcons = column('icon')
export const automationNodeTypeDescriptions = column('description')

export const TASK_NODE_TYPES: readonly AutomationNodeType[] = [
  'taskStatusTrigger',
  'taskWorkflowTrigger',
  'readTaskAction',
  'updateTaskAction',
  'commentTaskAction',
  'createTaskAction',
  'moveTaskAction',
  'completeTaskStepAction',
]
export const TASK_STEP_OUTCOMES = ['success', 'changesRequested', 'failed'] as const
export const FOR_EACH_CONCURRENCY = { min: 1, max: 16, fallback: 2 } as const

export function isKnownAutomationNodeType(type: unknown): type is AutomationNodeType {
  return typeof type === 'string' && Object.hasOwn(CATALOG, type)
}
export function isTaskNodeType(type: AutomationNodeType): boolean {
  return TASK_NODE_TYPES.includes(type)
}
/** By which ways a node is left; null is the only one. */
export function outputsOf(type: AutomationNodeType): readonly (string | null)[] {
  if (type === 'branchAction') return ['true', 'false']
  return type === 'forEachAction' ? ['each', 'done'] : [null]
}

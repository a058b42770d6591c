import type {
  BrowserBinding,
  TaskBinding,
  TaskBoardBinding,
  UnresolvedBinding,
} from './pane-binding-types.ts'

interface NumberedTask {
  number: number
  title: string
}

export function formatTaskLabel({ number, title }: NumberedTask): string {
  return `#${number} ${title}`
}
/** The task's current title if it is known, or else the one from when the pane was opened. */
export function getTaskPaneTitle({ taskId, label }: TaskBinding, task?: NumberedTask | null): string {
  if (task) return formatTaskLabel(task)
  return label || (taskId === null ? 'New task' : 'Task')
}
export function getTaskPaneKindLabel({ taskId }: TaskBinding): string {
  return taskId === null ? 'Draft task' : 'Task'
}
export function formatTaskBoardLabel(projectName?: string): string {
  return projectName ? `Tasks · ${projectName}` : 'Tasks'
}
export function getTaskBoardPaneTitle({ label }: TaskBoardBinding): string {
  return label || 'Tasks'
}
export function getTaskBoardKindLabel(): string {
  return 'Task board'
}
export function getBrowserPaneTitle({ label, url }: BrowserBinding): string {
  return label || url || 'Browser'
}
export function getBrowserPaneDescription({ url }: BrowserBinding): string {
  return url ? `Browser · ${url}` : 'Browser'
}

export function getMissingBindingTitle({ hint, originalKind }: UnresolvedBinding): string {
  return `Missing: ${hint.scriptName || hint.label || hint.automationName || originalKind}`
}
/** Inserts the name after the first word, if there is one. */
function withName(text: string, name: string | undefined): string {
  return name ? text.replace(' ', () => ` "${name}" `) : text
}
/** Why the pane's target is missing, and what the person can do. */
export function getMissingBindingReason({ hint, originalKind }: UnresolvedBinding): string {
  switch (originalKind) {
    case 'script':
      return withName('Script not found in this project', hint.scriptName)
    case 'shell':
      return 'Shell location not found — pick a working directory'
    case 'ai':
      return 'AI session needs a working directory'
    case 'gitCommit':
      return 'Git commit pane — pick a repository'
    case 'gitCommitDiff':
      return 'Git commit diff — pick a commit'
    case 'gitCommitGraph':
      return 'Git commit tree — pick a repository'
    case 'gitRefDiff':
      return 'Branch comparison — the branches are not in this repository'
    case 'gitFileHistory':
      return 'File history — pick a file in this repository'
    case 'gitBlame':
      return 'Blame — pick a file in this repository'
    case 'gitWorktree':
      return 'Worktree not found — pick a linked worktree'
    case 'automation':
      return withName('Automation not found in this project', hint.automationName)
    case 'libraryContent':
      return 'Library content not found in this project'
    case 'pullRequest':
      return 'Pull request panes do not carry across projects — open one from the Pull requests panel'
    case 'pullRequestDiff':
      return 'Pull request review panes do not carry across projects — open one from the Pull requests panel'
    case 'task':
      return 'Task panes do not carry across projects'
    case 'taskBoard':
      return 'Task boards do not carry across projects yet'
    case 'browser':
      return 'Browser pane'
    case 'artifact':
      return 'Artifacts do not carry across projects'
  }
}

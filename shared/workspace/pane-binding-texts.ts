/*
 * Builds the titles and descriptions of task and browser panes from their bindings, and labels for
 * tasks and task boards. Everything here is a pure function that falls back to a fixed word when
 * the data is empty.
 */
import type { BrowserBinding, TaskBinding } from './pane-binding-types.ts'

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
  // `||` also skips an empty label, which `normalizePaneBinding` stores for a task without one.
  return label || (taskId === null ? 'New task' : 'Task')
}
export function getTaskPaneKindLabel({ taskId }: TaskBinding): string {
  return taskId === null ? 'Draft task' : 'Task'
}
export function formatTaskBoardLabel(projectName?: string): string {
  return projectName ? `Tasks · ${projectName}` : 'Tasks'
}
export function getBrowserPaneTitle({ label, url }: BrowserBinding): string {
  return label || url || 'Browser'
}
export function getBrowserPaneDescription({ url }: BrowserBinding): string {
  return url ? `Browser · ${url}` : 'Browser'
}

import type { WorkspaceTab } from '@shared/contract/workspace.ts'
import { isPlainRecord, trimmedOrNull } from '@shared/value-coercers.ts'

type TemplateEdit = NonNullable<WorkspaceTab['templateEdit']>

/** The template that a tab edits, and the project that fills its placeholders. */
export function parseTemplateEdit(raw: unknown): TemplateEdit | null {
  if (!isPlainRecord(raw)) return null
  const [templateId, projectId] = [trimmedOrNull(raw.templateId), trimmedOrNull(raw.projectId)]
  return templateId && projectId ? { templateId, projectId } : null
}
export function templateEditTitle(name: string): string {
  return `Editing: ${name}`
}

import type { WorkspaceTab } from '@shared/contract/workspace.ts'
import { isPlainRecord, trimmedOrNull } from '@shared/value-coercers.ts'

type TemplateEdit = NonNullable<WorkspaceTab['templateEdit']>

/** Which template a tab edits, and for which project its placeholders are filled. */
export function parseTemplateEdit(raw: unknown): TemplateEdit | null {
  if (!isPlainRecord(raw)) return null
  const [templateId, projectId] = [trimmedOrNull(raw.templateId), trimmedOrNull(raw.projectId)]
  return templateId && projectId ? { templateId, projectId } : null
}
export function templateEditTitle(name: string): string {
  return `Editing: ${name}`
}
export function sameTemplateEdit(
  a: TemplateEdit | null | undefined,
  b: TemplateEdit | null | undefined,
): boolean {
  return a?.templateId === b?.templateId && a?.projectId === b?.projectId
}
/** Gives tabs that were restored the template they edited before; answers those that changed. */
export function syncTemplateEdits(tabs: WorkspaceTab[], saved: readonly WorkspaceTab[]): WorkspaceTab[] {
  return tabs.filter(tab => {
    const edit = saved.find(({ id }) => id === tab.id)?.templateEdit
    if (sameTemplateEdit(tab.templateEdit, edit)) return false
    tab.templateEdit = edit ? { ...edit } : null
    return true
  })
}

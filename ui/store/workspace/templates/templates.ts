/*
 * Assembles the template functions of the workspace store by creating five helpers in the order of
 * their dependencies and merging four of them into one object. Records come first because
 * application, prompts and editing take them. The edit end precedes prompts, which receive its
 * endTemplateEdit, and editing comes last because it builds on all the others.
 */
import type { SettingsDialogSlice } from '../../settings/settings-dialog-slice.ts'
import type { TabOperations } from '../tabs/tab-operations.ts'
import { createTemplateApplication, type TemplateApplication } from './template-application.ts'
import { createTemplateEditEnd, createTemplateEditing, type TemplateEditing } from './template-editing.ts'
import { createTemplatePrompts, type TemplatePrompts } from './template-prompts.ts'
import { createTemplateRecords, type TemplateRecords } from './template-records.ts'
import type { WorkspaceContext } from '../base/workspace-context.ts'

export interface Templates extends TemplateRecords, TemplateApplication, TemplatePrompts, TemplateEditing {}

export function createTemplates(
  context: WorkspaceContext,
  tabs: Pick<TabOperations, 'newWorkspace' | 'closeTab'>,
  store: Pick<SettingsDialogSlice, 'openSettings' | 'closeSettings'>,
): Templates {
  const records = createTemplateRecords(context)
  const application = createTemplateApplication(context, tabs, records)
  const end = createTemplateEditEnd(context, store)
  const prompts = createTemplatePrompts(context, records, application, end.endTemplateEdit, store)
  const editing = createTemplateEditing(context, tabs, records, application, prompts, end)
  // The edit end isn't spread into the result; it is only handed to prompts and editing.
  return { ...records, ...application, ...prompts, ...editing }
}

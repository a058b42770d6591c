/*
 * Finds, lists and searches workspace templates. Lookup and listing join two lists of the state,
 * the built-in templates and those in `data`, while the search works on whatever list the caller
 * passes.
 */
import type { WorkspaceTemplate } from '@shared/contract/workspace.ts'
import { listLayoutPanes } from '@shared/workspace/layout-tree.ts'
import type { WorkspaceAreaState } from './state.ts'

type Templates = Pick<WorkspaceAreaState, 'builtinTemplates' | 'data'>

export function isBuiltinWorkspaceTemplate({
  id,
  source,
}: Pick<WorkspaceTemplate, 'id' | 'source'>): boolean {
  return id.startsWith('builtin:') || source?.kind === 'builtin'
}
export function findWorkspaceTemplate(
  { builtinTemplates, data }: Templates,
  id: string | null | undefined,
): WorkspaceTemplate | null {
  // An empty or missing id gives null without a search. If both lists contain the id, the built-in
  // template wins because it comes first.
  return (id && [...builtinTemplates, ...data.templates].find(known => known.id === id)) || null
}
/** Lists the templates, the built-in ones first. */
export function listAvailableWorkspaceTemplates(
  { builtinTemplates, data }: Templates,
  isRemoteControlClient = false,
): WorkspaceTemplate[] {
  const all = [...builtinTemplates, ...data.templates]
  return isRemoteControlClient ? all.filter(template => !hasExtensionPane(template)) : all
}
/** Whether a template contains a pane of an extension, which the phone's page can't show. */
export function hasExtensionPane({ root }: Pick<WorkspaceTemplate, 'root'>): boolean {
  return listLayoutPanes(root).some(({ binding }) => binding?.kind === 'extension')
}

/** The templates whose name or description contains every word. */
export function searchTemplates(templates: readonly WorkspaceTemplate[], query: string): WorkspaceTemplate[] {
  // A blank query leaves no words, and `every` is then true, so all templates are returned.
  const words = query.toLowerCase().split(/\s+/).filter(Boolean)
  return templates.filter(({ name, description }) => {
    // Words contain no whitespace, so the line break keeps one from matching across the end of the
    // name and the start of the description.
    const text = `${name}\n${description ?? ''}`.toLowerCase()
    return words.every(word => text.includes(word))
  })
}

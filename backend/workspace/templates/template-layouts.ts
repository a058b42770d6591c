import type { AppData, Project } from '@shared/contract/workspace.ts'
import { createLayoutNodeId } from '@shared/ids.ts'
import { insertIntoLayout } from '@shared/workspace/layout-edits.ts'
import { createBoundLeaf, listLayoutPanes, mapLayoutPanes } from '@shared/workspace/layout-tree.ts'
import type { LayoutLeaf, LayoutNode } from '@shared/workspace/layout-types.ts'
import type { PaneBinding, UnresolvedBinding } from '@shared/workspace/pane-binding-types.ts'
import { fromTemplateBinding, toTemplateBinding } from './template-bindings.ts'

type Root = LayoutNode | null

/** Returns a text that tells a pane from others of its kind in the same project. */
function getPaneIdentity(binding: PaneBinding, { scriptGroups }: Project): string {
  if (binding.kind === 'script') {
    const scripts = scriptGroups.flatMap(group => group.scripts)
    return scripts.find(({ id }) => id === binding.scriptId)?.label ?? binding.scriptId
  }
  return 'cwd' in binding ? binding.cwd : 'label' in binding ? (binding.label ?? '') : ''
}

/** Copies a layout. All of its parts get new ids, and each pane is changed by `bind`. */
function remake(node: LayoutNode, bind: (binding: PaneBinding) => PaneBinding | null): LayoutNode {
  const remakeLeaf = ({ binding, titleOverride }: LayoutLeaf): LayoutLeaf => ({
    ...createBoundLeaf(binding && bind(binding)),
    titleOverride,
  })
  if (node.kind === 'terminal') return remakeLeaf(node)
  const id = createLayoutNodeId(node.kind)
  if (node.kind === 'stack') return { ...node, id, panes: node.panes.map(remakeLeaf) }
  return { ...node, id, first: remake(node.first, bind), second: remake(node.second, bind) }
}

export function toTemplateLayout(projects: readonly Project[], root: LayoutNode): LayoutNode {
  return remake(root, binding => toTemplateBinding(projects, binding))
}
export function fromTemplateLayout(
  root: LayoutNode,
  project: Project,
  known: { data: AppData; agentId: string },
): LayoutNode {
  return remake(root, binding => fromTemplateBinding(binding, project, known))
}

/** Finds the placeholder that a new pane can replace. That is the one which names it, or else any for the same kind of pane. */
export function findPlaceholder(root: Root, binding: PaneBinding, project: Project): LayoutLeaf | null {
  const waiting = listLayoutPanes(root).filter(
    (leaf): leaf is LayoutLeaf & { binding: UnresolvedBinding } =>
      leaf.binding?.kind === 'unresolvedBinding' &&
      leaf.binding.projectId === project.id &&
      leaf.binding.originalKind === binding.kind,
  )
  const name = getPaneIdentity(binding, project)
  return waiting.find(({ binding: { hint } }) => Object.values(hint).includes(name)) ?? waiting[0] ?? null
}

/** Puts a new pane into a layout: in place of a placeholder or an empty pane, or else on the left side. */
export function placeInStampedLayout(
  root: LayoutNode,
  binding: PaneBinding,
  project: Project,
  paneId: string,
): LayoutNode {
  const panes = listLayoutPanes(root)
  const name = getPaneIdentity(binding, project)
  const sameKind = panes.filter(leaf => leaf.binding?.kind === binding.kind)
  const slot =
    sameKind.find(leaf => getPaneIdentity(leaf.binding!, project) === name) ??
    findPlaceholder(root, binding, project) ??
    sameKind[0] ??
    panes.find(leaf => !leaf.binding)
  const placed = { ...createBoundLeaf(binding), id: paneId }
  if (!slot) return insertIntoLayout(root, panes[0]?.id ?? null, 'left', placed)
  return mapLayoutPanes(root, leaf => (leaf === slot ? placed : leaf))
}

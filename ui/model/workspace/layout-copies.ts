import { createLayoutNodeId } from '@shared/ids.ts'
import { bindLeaf } from '@shared/workspace/layout-tree.ts'
import type { LayoutLeaf, LayoutNode } from '@shared/workspace/layout-types.ts'
import { createBrowserBinding } from '@shared/workspace/pane-binding-factories.ts'
import type { PaneBinding } from '@shared/workspace/pane-binding-types.ts'

function copyBinding(binding: PaneBinding): PaneBinding {
  const copy = JSON.parse(JSON.stringify(binding)) as PaneBinding
  switch (copy.kind) {
    case 'extension':
    case 'shell':
      return { ...copy, instanceId: crypto.randomUUID() }
    // A web page has one place in the window. If two panes shared it, closing one of them would leave the other one empty.
    case 'browser':
      return createBrowserBinding(copy.url, copy.label)
    case 'ai': {
      // The permission mode isn't copied, because the person granted it only to the former thread.
      const { threadTabs: _tabs, threadContexts: _contexts, permissionMode: _rights, ...settings } = copy
      return { ...settings, threadId: null }
    }
    default:
      return copy
  }
}
function copyLeaf(leaf: LayoutLeaf): LayoutLeaf {
  const parked = leaf.envBindings && Object.entries(leaf.envBindings)
  const copy = bindLeaf(leaf, leaf.binding && copyBinding(leaf.binding))
  return {
    ...copy,
    id: createLayoutNodeId('terminal'),
    envBindings: parked && Object.fromEntries(parked.map(([env, binding]) => [env, copyBinding(binding)])),
  }
}

/** Copies a layout for a second tab. */
export function cloneLayoutWithNewIds(node: LayoutNode): LayoutNode {
  if (node.kind === 'terminal') return copyLeaf(node)
  const id = createLayoutNodeId(node.kind)
  if (node.kind === 'stack') return { ...node, id, panes: node.panes.map(copyLeaf) }
  const { first, second } = node
  return { ...node, id, first: cloneLayoutWithNewIds(first), second: cloneLayoutWithNewIds(second) }
}

/** Gives panes of extensions new instances, because two panes can't share one. Only `keepPaneId` keeps its own. */
export function renewExtensionInstances(node: LayoutNode, keepPaneId?: string): LayoutNode {
  if (node.kind === 'split') {
    const { first, second } = node
    return {
      ...node,
      first: renewExtensionInstances(first, keepPaneId),
      second: renewExtensionInstances(second, keepPaneId),
    }
  }
  const renew = (leaf: LayoutLeaf) =>
    leaf.binding?.kind === 'extension' && leaf.id !== keepPaneId
      ? bindLeaf(leaf, copyBinding(leaf.binding))
      : leaf
  return node.kind === 'stack' ? { ...node, panes: node.panes.map(renew) } : renew(node)
}

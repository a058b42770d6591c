/*
 * Builds the context menu of the automation canvas for a node, a connection or the empty canvas.
 * The state passed in decides which entries appear and which are disabled; nothing is changed
 * here. An action carries the ids, points or node it is about, so whoever performs it needn't look
 * at the menu's target again. The read-only case is settled first, then the edge and the node,
 * which leaves the canvas.
 */
import type { AutomationNode } from '@shared/automations/records.ts'
import type { MenuEntry, MenuGroups } from '@/model/app/menu-entry.ts'

export interface CanvasPoint {
  x: number
  y: number
}
export type CanvasContextTarget =
  | { kind: 'node'; nodeId: string }
  | { kind: 'edge'; edgeId: string }
  /** `anchorPoint` is a position in the window, `position` one in the graph. */
  | { kind: 'canvas'; anchorPoint: CanvasPoint; position: CanvasPoint }

/** A connection that can still be added to a node. */
export interface PossibleConnection {
  /**
   * The menu shows the handle and the target label joined by an arrow, such as "yes → Deploy", or
   * just "Deploy" if sourceHandle is null.
   */
  source: string
  sourceHandle: string | null
  target: string
  targetLabel: string
}
export type AutomationCanvasAction =
  | { type: 'connect'; connection: PossibleConnection }
  | { type: 'copyNode' | 'deleteNode' | 'disconnectNode' | 'duplicateNode' | 'fireTrigger'; nodeId: string }
  | { type: 'deleteEdge'; edgeId: string }
  | { type: 'pasteNode'; node: AutomationNode; position: CanvasPoint }
  | { type: 'addNodeAt'; position: CanvasPoint; anchorPoint: CanvasPoint }
  | { type: 'fitView' | 'redo' | 'tidyGraph' | 'undo' }

interface CanvasState {
  target: CanvasContextTarget
  /**
   * This and the next two fields matter only for a node: trigger adds the group for firing,
   * connected enables "Disconnect all", and missing or empty connections disable "Connect to".
   */
  trigger: boolean
  connected: boolean
  connections?: readonly PossibleConnection[]
  nodeCount: number
  /**
   * Null disables "Paste" and leaves that entry without an action.
   */
  clipboard: AutomationNode | null
  canUndo: boolean
  canRedo: boolean
  triggersEnabled: boolean
  readOnly?: boolean
}

export function buildCanvasContextMenu(state: CanvasState): MenuGroups<AutomationCanvasAction> {
  const { canRedo, canUndo, clipboard, connected, nodeCount, target, trigger, triggersEnabled } = state
  // Shared by the read-only menu and the full canvas menu. It is disabled when the graph has no
  // nodes.
  const fitView: MenuEntry<AutomationCanvasAction> = {
    label: 'Fit view',
    icon: 'i-lucide-scan',
    command: 'fitAutomationView',
    disabled: !nodeCount,
    action: { type: 'fitView' },
  }
  // Takes the id as a parameter because target is known to be a node only inside the branches that
  // call it.
  const copyOf = (nodeId: string): MenuEntry<AutomationCanvasAction> => ({
    label: 'Copy',
    icon: 'i-lucide-copy',
    command: 'copyAutomationNode',
    action: { type: 'copyNode', nodeId },
  })
  // Must stay ahead of the other branches, which offer entries that edit the graph. What remains
  // is copying a node or fitting the view; a connection gets an empty menu, since its one entry
  // would delete it.
  if (state.readOnly) {
    if (target.kind === 'edge') return []
    return [[target.kind === 'node' ? copyOf(target.nodeId) : fitView]]
  }
  if (target.kind === 'edge') {
    // Without as const the type would widen to string and no longer match the union of actions.
    const action = { type: 'deleteEdge', edgeId: target.edgeId } as const
    // The command is the one that deleting a node uses as well; the action is what tells the two
    // apart.
    const [icon, command] = ['i-lucide-unlink', 'deleteAutomationNode']
    return [[{ label: 'Delete connection', icon, command, color: 'error', action }]]
  }
  if (target.kind === 'node') {
    const { nodeId } = target
    // There are three groups in either case; for a node that is no trigger the first one is empty.
    return [
      trigger
        ? [
            {
              label: 'Fire trigger',
              icon: 'i-lucide-play',
              command: 'fireSelectedAutomationTrigger',
              disabled: !triggersEnabled,
              action: { type: 'fireTrigger', nodeId },
            },
          ]
        : [],
      [
        {
          label: 'Duplicate',
          icon: 'i-lucide-copy-plus',
          command: 'duplicateAutomationNode',
          action: { type: 'duplicateNode', nodeId },
        },
        copyOf(nodeId),
        {
          label: 'Connect to',
          icon: 'i-lucide-workflow',
          disabled: !state.connections?.length,
          children: [
            (state.connections ?? []).map(connection => ({
              label: [connection.sourceHandle, connection.targetLabel].filter(Boolean).join(' → '),
              action: { type: 'connect', connection },
            })),
          ],
        },
        {
          label: 'Disconnect all',
          icon: 'i-lucide-unplug',
          command: 'disconnectAutomationNode',
          disabled: !connected,
          action: { type: 'disconnectNode', nodeId },
        },
      ],
      [
        {
          label: 'Delete',
          icon: 'i-lucide-trash-2',
          command: 'deleteAutomationNode',
          color: 'error',
          action: { type: 'deleteNode', nodeId },
        },
      ],
    ]
  }
  // Both other kinds have returned by now, so the compiler knows that target has these points.
  // Adding a node needs both, one in the window and one in the graph; pasting needs only the
  // position in the graph.
  const { anchorPoint, position } = target
  // The action for pasting holds the copied node itself, not an id, so it doesn't depend on the
  // node still being in the graph.
  return [
    [
      {
        label: 'Add node here…',
        icon: 'i-lucide-plus',
        command: 'openAutomationAddNodePalette',
        action: { type: 'addNodeAt', anchorPoint, position },
      },
      {
        label: 'Paste',
        icon: 'i-lucide-clipboard-paste',
        command: 'pasteAutomationNode',
        disabled: !clipboard,
        action: clipboard ? { type: 'pasteNode', node: clipboard, position } : undefined,
      },
    ],
    [
      {
        label: 'Tidy graph',
        icon: 'i-lucide-layout-grid',
        command: 'tidyAutomationGraph',
        disabled: !nodeCount,
        action: { type: 'tidyGraph' },
      },
      fitView,
    ],
    [
      {
        label: 'Undo',
        icon: 'i-lucide-undo-2',
        command: 'undoAutomationGraph',
        disabled: !canUndo,
        action: { type: 'undo' },
      },
      {
        label: 'Redo',
        icon: 'i-lucide-redo-2',
        command: 'redoAutomationGraph',
        disabled: !canRedo,
        action: { type: 'redo' },
      },
    ],
  ]
}

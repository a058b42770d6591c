export interface ShortcutScopeDefinition {
  /** How the scope is found: "marker" if elements name it in an attribute, "implicit" if it depends on the focus. */
  kind: 'implicit' | 'marker'
  /** Whether the scope is inside a pane. Its shortcuts then don't work while a dialog is open. */
  inPane: boolean
  /** Whether the scope's shortcuts work while a text field has the focus ("fires") or not ("skips"). */
  editable: 'fires' | 'skips'
  editorKeys?: 'skips'
  /** Whether the scope may have shortcuts without modifiers, such as a single letter. */
  bareKeys?: true
  parents: readonly string[]
}

const implicit = { kind: 'implicit', inPane: false, editable: 'fires', parents: [] } as const
const marker = { kind: 'marker', inPane: false, editable: 'fires', parents: [] } as const
const paneMarker = { ...marker, inPane: true } as const

/** Parts of the page in which shortcuts work. Each command belongs to one. */
export const shortcutScopes = {
  global: implicit,
  workspace: { ...implicit, editable: 'skips' },
  emptyPane: { ...marker, editable: 'skips', bareKeys: true },
  paneNavigation: { ...implicit, inPane: true, editorKeys: 'skips', parents: ['glance', 'paneOverlay'] },
  pane: { ...implicit, inPane: true, editable: 'skips', parents: ['paneNavigation'] },
  terminalPane: paneMarker,
  terminalPrompt: { ...paneMarker, parents: ['terminalPane'] },
  terminalSearch: paneMarker,
  aiPane: paneMarker,
  aiPanePrompt: { ...marker, parents: ['aiPane'] },
  aiPendingInput: { ...marker, parents: ['aiPane', 'appAiPrompt'] },
  appAiPrompt: marker,
  quickAiPrompt: marker,
  automationPane: paneMarker,
  gitPane: paneMarker,
  gitDiff: { ...paneMarker, editable: 'skips', parents: ['gitPane'] },
  gitChangeList: { ...paneMarker, editable: 'skips', parents: ['gitDiff', 'gitPane'] },
  gitHistoryList: { ...paneMarker, editable: 'skips', parents: ['gitPane'] },
  gitCommitMessage: { ...paneMarker, parents: ['gitChangeList', 'gitPane'] },
  gitMergeMessage: { ...paneMarker, parents: ['aiPane', 'gitChangeList', 'gitPane'] },
  gitConflictEditor: marker,
  pullRequestComposer: { ...paneMarker, parents: ['pullRequestDiff', 'pullRequestPane'] },
  pullRequestDiff: { ...paneMarker, parents: ['pullRequestPane'] },
  pullRequestSemanticChanges: { ...paneMarker, parents: ['pullRequestDiff', 'pullRequestPane'] },
  pullRequestPane: { ...paneMarker, editable: 'skips' },
  pullRequestDialog: marker,
  taskPane: paneMarker,
  taskComposer: { ...paneMarker, parents: ['taskPane'] },
  taskDraft: { ...paneMarker, parents: ['taskPane'] },
  taskBoard: { ...paneMarker, editable: 'skips' },
  explorerTree: { ...marker, editable: 'skips' },
  inbox: { ...marker, editable: 'skips', bareKeys: true },
  paneOverlay: marker,
  glance: marker,
  screenshotAnnotator: { ...marker, editable: 'skips', bareKeys: true },
  libraryPane: { ...paneMarker, editable: 'skips' },
  settingsModal: marker,
  overviewMap: { ...marker, editable: 'skips', bareKeys: true },
} as const satisfies Record<string, ShortcutScopeDefinition>
export type ShortcutScopeName = keyof typeof shortcutScopes

const IMPLICIT_ORDER: readonly string[] = ['pane', 'paneNavigation', 'workspace', 'global']
const scopeOf = (name: string): ShortcutScopeDefinition => shortcutScopes[name as ShortcutScopeName]

function shortcutScopeAncestors(name: string): ReadonlySet<string> {
  const found = new Set<string>()
  const visit = (scope: string) => {
    const { kind, inPane, parents } = scopeOf(scope)
    for (const parent of kind === 'marker' && inPane ? [...parents, 'pane'] : parents)
      if (!found.has(parent)) {
        found.add(parent)
        visit(parent)
      }
  }
  visit(name)
  return found
}
/** Whether both scopes can apply to the same key press, so that their shortcuts may conflict. */
export function areShortcutScopesRelated(a: string, b: string): boolean {
  return (
    [a, b].some(scope => scope === 'global' || scope === 'workspace') ||
    shortcutScopeAncestors(a).has(b) ||
    shortcutScopeAncestors(b).has(a)
  )
}
/** Decides which scope gets a key if both have it. Negative for `a`, positive for `b`. */
export function compareShortcutScopes(a: string, b: string): number {
  const [orderA, orderB] = [IMPLICIT_ORDER.indexOf(a), IMPLICIT_ORDER.indexOf(b)]
  if (orderA >= 0 || orderB >= 0) return orderA - orderB
  return Number(shortcutScopeAncestors(b).has(a)) - Number(shortcutScopeAncestors(a).has(b))
}

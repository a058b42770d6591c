/*
 * Builds the parts that handle panes and joins them into one object. They are created in the order
 * of their needs: placement, detached panes and overlays come first, then the resolver that opens
 * panes, and then the commands that use it. The parts share one context, and some of them also
 * share the same instances, such as the view state and the thread tabs.
 */
import type { WorkspaceContext } from '../base/workspace-context.ts'
import type { EnvSwitching } from '../projects/env-switching.ts'
import type { TabOperations } from '../tabs/tab-operations.ts'
import { type AiThreadTabs, createAiThreadTabs } from './ai-thread-tabs.ts'
import { createDetachedPanes, type DetachedPanes } from './detached-panes.ts'
import { createDirectionalFocus, type DirectionalFocus } from './directional-focus.ts'
import { createGlances, type Glances } from './glances.ts'
import { createLibraryPaneViewUpdater, type LibraryPaneView } from './library-pane-view.ts'
import { createNewPaneCommands, type NewPaneCommands } from './new-pane-commands.ts'
import { createOpenPaneResolver } from './open-pane.ts'
import { createPaneDialogs, type PaneDialogs } from './pane-dialogs.ts'
import { createPaneKindHooks } from './pane-kind-hooks.ts'
import { createPaneOpeners, type PaneOpeners } from './pane-openers.ts'
import { createPaneOperations, type PaneOperations } from './pane-operations.ts'
import { createPaneOverlays, type PaneOverlays } from './pane-overlays.ts'
import { createPanePlacer } from './pane-placement.ts'
import { createPaneViewState, type PaneViewState } from './pane-view-state.ts'
import { createTerminalFoldState, type TerminalFoldState } from './terminal-fold-state.ts'

export interface WorkspacePanes
  extends
    PaneOperations,
    DirectionalFocus,
    PaneOpeners,
    NewPaneCommands,
    PaneDialogs,
    DetachedPanes,
    Glances,
    PaneOverlays,
    PaneViewState,
    LibraryPaneView,
    TerminalFoldState,
    AiThreadTabs {}

/**
 * Collects what the parts need from the rest of the store, taken from their own parameters. When
 * one of them needs more, the caller of createWorkspacePanes must supply it.
 */
type Others = Parameters<typeof createPaneKindHooks>[0] &
  Parameters<typeof createPaneOpeners>[2] &
  Parameters<typeof createNewPaneCommands>[2] &
  Parameters<typeof createAiThreadTabs>[2]

export function createWorkspacePanes(
  context: WorkspaceContext,
  tabs: TabOperations,
  envs: EnvSwitching,
  store: Others,
): WorkspacePanes {
  const placer = createPanePlacer(context)
  const detached = createDetachedPanes(context)
  // These three functions are only meant for the resolver. Taking them out here keeps them out of
  // the returned object and out of what the pane operations receive.
  const { placePaneOverlay, resolveOverlayRequest, uncoverPane, ...overlays } = createPaneOverlays(
    context,
    detached,
  )
  const kinds = createPaneKindHooks(store, context.setError)
  const threadTabs = createAiThreadTabs(context, envs, store)
  const overlayPlacer = { placePaneOverlay, resolveOverlayRequest, uncoverPane }
  // Not returned itself: the openers, the commands for new panes and the dialogs all open panes
  // through this one resolver.
  const openPane = createOpenPaneResolver(context, placer, kinds, overlayPlacer, threadTabs)
  const operations = createPaneOperations(context, tabs, placer, overlays, threadTabs)
  const viewState = createPaneViewState(context)
  // If two parts had a method of the same name, the one spread later would win.
  return {
    ...threadTabs,
    ...operations,
    ...createDirectionalFocus(context, operations),
    ...createPaneOpeners(openPane, context.state, store),
    ...createNewPaneCommands(context, openPane, store),
    ...createPaneDialogs(context, openPane),
    ...detached,
    ...overlays,
    ...createGlances(context, { ...detached, ...envs, ...threadTabs }),
    ...viewState,
    ...createLibraryPaneViewUpdater(viewState),
    ...createTerminalFoldState(context, viewState),
  }
}

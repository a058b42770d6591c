import type { Component } from 'vue'
import { palette } from '@/commands/palette/palette-store.ts'
import { panePalette } from '@/commands/palette/pane-palette.ts'
import type { Velmora } from '@/store/useVelmora.ts'
import { budgetAskQueueFor } from '@/store/ai/prompts/budget-check.ts'
import { undoDialog } from '@/store/ai/sessions/undo-dialog.ts'
import { usePairingState, usePairPhoneModal } from '@/store/mobile/pairing-state.ts'
import { worktreeSpaceCheckFor } from '@/store/disk-space/worktree-space-check.ts'
import { useAnnotatedScreenshots } from '@/store/screenshots/annotated-screenshots.ts'
import { useContextRouting } from '@/store/workspace/routing/context-routing.ts'
import { overviewMap } from '@/store/workspace/tabs/overview-map.ts'

const screenshots = useAnnotatedScreenshots()

export interface AppDialog {
  isOpen: (store: Velmora) => boolean
  load: () => Promise<{ default: Component }>
  props?: (store: Velmora) => Record<string, unknown>
  /** Whether to create the dialog at the start, because it handles requests while closed or must open without delay. */
  early?: boolean
}

export const appDialogs: readonly AppDialog[] = [
  {
    isOpen: () => palette.open,
    load: () => import('@/components/CommandPalette/CommandPaletteModal.vue'),
    early: true,
  },
  {
    isOpen: () => panePalette.open,
    load: () => import('@/components/CommandPalette/EmptyPaneCommandPaletteModal.vue'),
  },
  {
    isOpen: () => overviewMap.open,
    load: () => import('@/components/OverviewMap/OverviewMapModal.vue'),
  },
  {
    isOpen: ({ state }) => state.killProcessOnPortDialogOpen,
    load: () => import('@/components/CommandPalette/KillProcessOnPortModal.vue'),
  },
  {
    isOpen: ({ state }) => state.settingsOpen,
    load: () => import('@/components/Settings/SettingsView.vue'),
  },
  {
    isOpen: ({ state }) => state.addProject.open,
    load: () => import('@/components/Onboarding/AddProjectModal.vue'),
    early: true,
  },
  {
    isOpen: ({ state }) => state.projectSetup.open,
    load: () => import('@/components/Onboarding/ProjectSetupModal.vue'),
  },
  {
    isOpen: ({ state }) =>
      state.projectNotificationsOpen ||
      state.projectScriptScanningOpen ||
      state.projectAppearanceOpen ||
      state.tasks.settingsProjectId !== null,
    load: () => import('@/components/ProjectSettings/ProjectSettingsSlideover.vue'),
  },
  {
    isOpen: ({ state }) => state.saveDashboardOpen || state.renameDashboardOpen || state.renameShellOpen,
    load: () => import('@/components/Workspace/Tabs/WorkspaceTabModals.vue'),
  },
  {
    isOpen: ({ state }) => state.saveTemplateOpen,
    load: () => import('@/components/Templates/SaveTemplateDialog.vue'),
  },
  {
    isOpen: ({ state }) => state.applyTemplateOpen,
    load: () => import('@/components/Templates/TemplateGalleryModal.vue'),
  },
  {
    isOpen: ({ state }) => state.customScriptModalOpen,
    load: () => import('@/components/Workspace/Panes/CustomScriptModal.vue'),
  },
  {
    isOpen: ({ state: { git } }) =>
      [
        git.amendMessageDialog,
        git.branchNameDialog,
        git.branchPicker,
        git.conflictEditor,
        git.pathPalette,
        git.resetConfirm,
        git.stashDialog,
        git.stashPalette,
        git.tagDialog,
        git.tagPalette,
      ].some(({ open }) => open),
    load: () => import('@/components/Git/Dialogs/GitDialogs.vue'),
  },
  {
    isOpen: ({ state }) => state.pullRequests.createModal.open,
    load: () => import('@/components/PullRequest/Creation/PullRequestCreateModal.vue'),
  },
  {
    isOpen: ({ state }) => budgetAskQueueFor(state).pending.value !== null,
    load: () => import('@/components/AiUsage/AiUsageBudgetConfirm.vue'),
    props: ({ state }) => ({ guard: budgetAskQueueFor(state), agents: state.availableAgents }),
  },
  {
    isOpen: () => undoDialog.value !== null,
    load: () => import('@/components/AiPane/Changes/UndoQuestionModal.vue'),
  },
  {
    isOpen: ({ state }) => worktreeSpaceCheckFor(state).pending.value !== null,
    load: () => import('@/components/DiskSpace/DiskSpaceStartWarningModal.vue'),
  },
  {
    isOpen: ({ state }) => state.usageDetailsOpen,
    load: () => import('@/components/AiUsage/AiUsageView.vue'),
  },
  {
    isOpen: ({ state }) => state.diskSpaceOpen,
    load: () => import('@/components/DiskSpace/DiskSpaceView.vue'),
  },
  {
    isOpen: ({ state }) => state.extensions.setupTarget !== null,
    load: () => import('@/components/ExtensionSetup/ExtensionSetupDialog.vue'),
  },
  {
    isOpen: () => screenshots.modePickerOpen || screenshots.annotationOpen,
    load: () => import('@/components/ScreenshotAnnotation/ScreenshotDialogs.vue'),
  },
  {
    isOpen: () => usePairPhoneModal().isOpen.value,
    load: () => import('@/components/Mobile/Pairing/RemotePairingModal.vue'),
  },
  {
    isOpen: () => usePairingState().isAsked,
    load: () => import('@/components/Mobile/Pairing/RemotePairingApprovalModal.vue'),
    early: true,
  },
  {
    isOpen: () => useContextRouting().picker.context !== null,
    load: () => import('@/components/PaneContext/PaneContextSinkPickerModal.vue'),
  },
]

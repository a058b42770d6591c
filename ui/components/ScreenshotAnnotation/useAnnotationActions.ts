/*
 * Saves, copies and closes an annotated screenshot. Saving and copying go through `work`, which
 * commits open inline text, draws the image with its annotations to a canvas and passes that to
 * the action. A busy flag is set meanwhile and turns `canSave` or `canCopy` off, so the same
 * action can't overlap itself, but a copy and a save can.
 */
import { toErrorMessage } from '@shared/errors.ts'
import { computed, type ComputedRef, type Ref, ref } from 'vue'
import { exportCanvasElement } from '@/model/screenshots/annotation-drawing.ts'
import { askConfirmation } from '@/store/app/confirmation.ts'
import {
  closeAnnotator,
  saveAnnotatedScreenshot,
  saveAnnotatedScreenshotToProject,
} from '@/store/screenshots/annotated-screenshots.ts'
import { canvasToPng, copyCanvasToClipboard } from '@/store/screenshots/screenshot-images.ts'
import type { AnnotationHistory } from './useAnnotationHistory.ts'
import type { InlineTextEditor } from './useInlineTextEditor.ts'

export interface AnnotationActions {
  saving: Ref<boolean>
  copying: Ref<boolean>
  projectPickerOpen: Ref<boolean>
  projectSaveError: Ref<string | null>
  canSave: ComputedRef<boolean>
  canCopy: ComputedRef<boolean>
  save: () => Promise<boolean>
  copy: () => Promise<boolean>
  openProjectPicker: () => void
  saveToProject: (projectId: string) => Promise<void>
  requestClose: () => Promise<void>
}

export function useAnnotationActions(
  image: Ref<HTMLImageElement | null>,
  history: AnnotationHistory,
  textEditor: InlineTextEditor,
  commitInlineText: () => void,
): AnnotationActions {
  const saving = ref(false)
  const copying = ref(false)
  const projectPickerOpen = ref(false)
  const projectSaveError = ref<string | null>(null)
  const canSave = computed(() => image.value !== null && !saving.value)
  const canCopy = computed(() => image.value !== null && !copying.value)
  // Keeps a second request to close from asking again while the first question is open.
  let isAsking = false

  /** Runs an action. Returns an error message, or null on success. */
  async function work(
    busy: Ref<boolean>,
    name: string,
    act: (canvas: HTMLCanvasElement) => Promise<void>,
  ): Promise<string | null> {
    // This must come before the export, which draws only what is in the history. Text still in the
    // editor would be missing from the picture.
    commitInlineText()
    busy.value = true
    try {
      // The image isn't null here, because callers check `canSave` or `canCopy` first.
      await act(exportCanvasElement(history.state.value, image.value!))
      return null
    } catch (error) {
      console.error(`[screenshots] ${name} failed`, error)
      return toErrorMessage(error)
    } finally {
      busy.value = false
    }
  }
  return {
    saving,
    copying,
    projectPickerOpen,
    projectSaveError,
    canSave,
    canCopy,
    async save() {
      if (!canSave.value) return false
      const failure = await work(saving, 'save', canvas => saveAnnotatedScreenshot(canvasToPng(canvas)))
      // A failure is thrown with its message, so false means only that saving could not start.
      if (failure !== null) throw new Error(failure)
      return true
    },
    async copy() {
      if (!canCopy.value) return false
      const failure = await work(copying, 'copy', copyCanvasToClipboard)
      if (failure !== null) throw new Error(failure)
      return true
    },
    openProjectPicker() {
      projectSaveError.value = null
      projectPickerOpen.value = true
    },
    async saveToProject(projectId) {
      if (!canSave.value) return
      projectSaveError.value = await work(saving, 'project save', canvas =>
        saveAnnotatedScreenshotToProject(canvasToPng(canvas), projectId),
      )
      // Unlike `save`, this doesn't throw. After a failure the picker stays open with the error,
      // and after a success it closes.
      projectPickerOpen.value = projectSaveError.value !== null
    },
    async requestClose() {
      if (isAsking || saving.value) return
      // Text in the open editor isn't in the history yet, so it is checked separately. Blank text
      // doesn't count as work to lose.
      if (history.canUndo.value || textEditor.editing.value?.text.trim()) {
        isAsking = true
        const answer = await askConfirmation({
          title: 'Discard annotations?',
          confirmLabel: 'Discard',
          confirmColor: 'error',
        }).finally(() => (isAsking = false))
        if (answer !== true) return
      }
      closeAnnotator()
    },
  }
}

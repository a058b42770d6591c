import type { LibraryItemOrigin } from '@shared/contract/library.ts'
import type { Task } from '@shared/contract/task-records.ts'
import { toErrorMessage } from '@shared/errors.ts'
import { getRelativePath } from '@shared/paths.ts'
import { computed, type ComputedRef, onScopeDispose, type Ref, ref, watch } from 'vue'
import type { WorkspaceDraftHandle } from '@/components/Common/Panes/useWorkspaceDraft.ts'
import { useTransientNotice } from '@/components/Common/Looks/useTransientNotice.ts'
import { attachmentKindOf } from '@/model/ai/prompt/attachment-kinds.ts'
import { getActivePlatformAdapter, isRemoteControlClient } from '@/platform/backend-bridge.ts'
import { prepareTaskImageAttachment } from '@/store/library/prepare-task-image-attachment.ts'
import { useVelmora } from '@/store/useVelmora.ts'

const TASK_IMAGE_LIMIT = 10

export interface TaskImages {
  projectId: () => string | null
  origin: () => LibraryItemOrigin | null
  ids: () => readonly string[]
  pending: ComputedRef<boolean>
  notice: Readonly<Ref<string | null>>
  /** Attaches images. For other files it returns their paths, to be inserted in the text. */
  addFiles: (files: readonly File[]) => Promise<string>
  attach: (id: string) => void
  remove: (id: string) => void
}

export const taskLibraryOrigin = ({ id, number, projectId }: Task): LibraryItemOrigin => ({
  kind: 'task',
  projectId,
  taskId: id,
  number,
})

export function useTaskAttachmentInput(of: {
  projectId: () => string | null
  /** The task or comment to which images belong; null where none can be attached. */
  origin: () => LibraryItemOrigin | null
  ids: () => readonly string[]
  change: (ids: string[]) => void
  /** Draft that stores the images. With it, an image can still be added after the editor was closed. */
  draft?: WorkspaceDraftHandle<string[]>
}): TaskImages {
  const { state, getProjectById } = useVelmora()
  const { message: notice, flash } = useTransientNotice()
  const saving = ref(0)
  /** Increases when the text belongs to another task, so that an image isn't attached to the wrong one. */
  let generation = 0
  watch(
    () => JSON.stringify([of.projectId(), of.origin()]),
    () => generation++,
  )
  onScopeDispose(() => generation++)

  /** Whether the limit is reached. Images that are still being saved count, too. */
  const isFull = () => of.ids().length + saving.value >= TASK_IMAGE_LIMIT
  function attach(id: string): void {
    if (of.ids().includes(id)) return
    if (isFull()) flash('Tasks can have at most 10 images.')
    else of.change([...of.ids(), id])
  }
  async function addImage(file: File, isCurrent: () => boolean): Promise<void> {
    const origin = of.origin()
    if (isRemoteControlClient()) return flash('Image attachments are available on desktop only.')
    if (!origin) return flash('This editor cannot attach images.')
    if (isFull()) return flash('Tasks can have at most 10 images.')
    saving.value++
    const { draft } = of
    // A draft without a value can't be changed later by `captureUpdate`, so store the current images.
    if (draft) draft.value.value = [...of.ids()]
    const addLate = draft?.captureUpdate()
    const isWanted = () => isCurrent() || draft?.isRestored() === true
    try {
      const request = { projectId: of.projectId(), origin, isCurrent: isWanted }
      const { id } = await prepareTaskImageAttachment(state, file, request)
      // Add the image before `saving` decreases, because sending the text waits only until then.
      if (isCurrent()) of.change([...new Set([...of.ids(), id])])
      else addLate?.(ids => (ids.length < TASK_IMAGE_LIMIT ? [...ids, id] : ids))
    } catch (error) {
      if (isCurrent()) flash(toErrorMessage(error) || 'Could not attach image.')
    } finally {
      saving.value--
    }
  }

  return {
    projectId: of.projectId,
    origin: of.origin,
    ids: of.ids,
    pending: computed(() => saving.value > 0),
    notice,
    async addFiles(files) {
      const own = generation
      const isCurrent = () => own === generation
      const root = getProjectById(of.projectId() ?? '')?.path
      let text = ''
      for (const file of files) {
        if (!isCurrent()) break
        if (attachmentKindOf(file) === 'image') {
          await addImage(file, isCurrent)
          continue
        }
        const path = await getActivePlatformAdapter().files.getPathForFile(file)
        if (path) text += `@${(root && getRelativePath(path, root)) || path} `
        else flash('Only images can be attached to tasks.')
      }
      return isCurrent() ? text : ''
    },
    attach,
    remove: id => of.change(of.ids().filter(other => other !== id)),
  }
}

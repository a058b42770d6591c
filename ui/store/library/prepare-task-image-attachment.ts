/*
 * Turns an image file into a PNG and stores it as an item of a project's library. The image is
 * decoded, drawn on a canvas and encoded again, then saved as a draft, and the draft is saved to
 * the library. `isCurrent` is asked after the encoding and after the draft is saved, so an
 * outdated request stops before the next step.
 */
import type { LibraryItemOrigin } from '@shared/contract/library.ts'
import type { LibraryItem } from '@shared/contract/workspace.ts'
import type { AppState } from '@/model/app/app-state.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import { readFileAsBase64 } from '../ai/prompts/attachment-files.ts'
import { changeAppData } from '../workspace/base/app-data.ts'

const MAX_BYTES = 5 * 1024 * 1024

export interface EncodedImage {
  dataBase64: string
  width: number
  height: number
  size: number
}
/** Converts an image to PNG, the only format that the library stores. */
async function encodeImageAsPng(blob: Blob): Promise<EncodedImage> {
  const bitmap = await createImageBitmap(blob)
  const { width, height } = bitmap
  try {
    if (!width || !height) throw new Error('Image has zero size.')
    const canvas = new OffscreenCanvas(width, height)
    const context = canvas.getContext('2d')
    if (!context) throw new Error('Could not prepare image for attachment.')
    context.drawImage(bitmap, 0, 0)
    // A failed conversion becomes null, so that it ends in the same readable error as an empty
    // result.
    const png = await canvas.convertToBlob({ type: 'image/png' }).catch(() => null)
    if (!png) throw new Error('Could not encode image as PNG.')
    return { dataBase64: await readFileAsBase64(new File([png], 'image.png')), width, height, size: png.size }
  } finally {
    // Frees the bitmap's memory on success and on each error thrown above.
    bitmap.close()
  }
}

/** Saves an image for a task in the project's library. Rejects if `isCurrent` returns false before the end. */
export async function prepareTaskImageAttachment(
  state: AppState,
  file: File,
  {
    projectId,
    origin,
    isCurrent,
  }: { projectId: string | null; origin: LibraryItemOrigin; isCurrent: () => boolean },
): Promise<LibraryItem> {
  const requireCurrent = () => {
    if (!isCurrent()) throw new Error('Attachment input is no longer active.')
  }
  if (!projectId) throw new Error('Choose a project before attaching images.')
  const { size, ...image } = await encodeImageAsPng(file)
  requireCurrent()
  // Measures the PNG, not the chosen file: a small JPEG can exceed the limit once encoded. Exactly
  // 5,242,880 bytes still pass.
  if (size > MAX_BYTES) throw new Error('Image must be 5 MB or smaller after PNG encoding.')
  const name = file.name || 'Image.png'
  const draft = await invokeBackend('save_annotated_screenshot', { mode: 'screen', name, ...image })
  requireCurrent()
  const saving = invokeBackend('save_library_screenshot', { draft, projectId, origin })
  const { libraryItems } = await changeAppData(state, saving)
  // The new item is recognized by its project and the draft's path. If several match, the last one
  // is returned.
  const item = libraryItems.findLast(known => known.projectId === projectId && known.path === draft.path)
  if (!item) throw new Error('Unable to save image to the project Library.')
  return item
}

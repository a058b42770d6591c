/*
 * Carries out the actions on a library screenshot: copying the image or its path, saving it
 * elsewhere and opening its folder. Failures aren't caught here, so they reach the caller as a
 * rejected promise.
 */
import { getParentPath } from '@shared/paths.ts'
import type { LibraryScreenshot, ScreenshotAction } from '@/model/library/library-items.ts'
import { saveAsFilters } from '@/model/library/library-items.ts'
import { getActivePlatformAdapter } from '@/platform/backend-bridge.ts'
import { copyText } from '@/platform/clipboard.ts'
import { openPathInFileManager } from '@/store/app/open-local.ts'
import { useLibrary } from '@/store/library/library-area.ts'

export const screenshotUrl = ({ path }: LibraryScreenshot): string =>
  getActivePlatformAdapter().paths.convertFileSrc(path)

/**
 * The clipboard is given raw pixels, so the file is fetched, decoded, drawn on a canvas of the
 * same size and read back.
 */
async function copyImage(item: LibraryScreenshot): Promise<void> {
  const response = await fetch(screenshotUrl(item))
  // `fetch` also resolves for a failed status, whose body would otherwise go to the image decoder.
  if (!response.ok) throw new Error('The image can no longer be read.')
  const bitmap = await createImageBitmap(await response.blob())
  try {
    const { height, width } = bitmap
    const context = new OffscreenCanvas(width, height).getContext('2d')
    if (!context) throw new Error('The image could not be drawn.')
    context.drawImage(bitmap, 0, 0)
    // Four bytes for each pixel, so an image of 100 by 50 gives 20,000 bytes.
    const rgba = new Uint8Array(context.getImageData(0, 0, width, height).data)
    await getActivePlatformAdapter().clipboard.writeImage({ rgba, width, height })
  } finally {
    // Frees the decoded pixels at once, even if drawing or writing has failed.
    bitmap.close()
  }
}

export function useScreenshotActions(): (item: LibraryScreenshot, action: ScreenshotAction) => Promise<void> {
  const { exportLibraryItemFile } = useLibrary()
  return async (item, action) => {
    switch (action) {
      case 'copyImage':
        return copyImage(item)
      case 'saveAs': {
        const { dialog } = getActivePlatformAdapter()
        const path = await dialog.saveFile({ defaultPath: item.name, filters: saveAsFilters(item.name) })
        // Without a path nothing is exported, and the action still ends normally.
        if (path) await exportLibraryItemFile(item.id, path)
        return
      }
      case 'copyPath':
        await copyText(item.path)
        return
      case 'openContainingFolder': {
        const folder = getParentPath(item.path)
        if (folder) await openPathInFileManager(folder)
      }
    }
  }
}

/*
 * Holds the rules for the library's screenshots and its artifact list: which screenshots to show,
 * what their menu offers, which artifact to select after a removal and how wide the list may
 * become. The functions are pure and leave the arrays they are given unchanged.
 */
import type { LibraryItemOrigin } from '@shared/contract/library.ts'
import type { LibraryItem } from '@shared/contract/workspace.ts'
import type { FileFilter } from '@shared/bridge-channels.ts'
import type { MenuGroups } from '../app/menu-entry.ts'

export interface LibraryScreenshot extends LibraryItem {
  name: string
  path: string
  width: number
  height: number
  mimeType: string
  size: number
  captureMode: string
  updatedAtMs: number
  origin: LibraryItemOrigin
}

/** The screenshots of a project, or those without a project; the newest first. */
export function listProjectScreenshots(
  items: readonly LibraryItem[],
  projectId: string | null,
): LibraryScreenshot[] {
  // An item without a `projectId` counts as having none, so null finds it as well. The cast below
  // rests on the type check alone: the other screenshot fields aren't verified.
  return items
    .filter(item => item.type === 'screenshot' && (item.projectId ?? null) === projectId)
    .map(item => item as LibraryScreenshot)
    .toSorted((one, other) => other.updatedAtMs - one.updatedAtMs)
}

/**
 * Only letters and digits after the last dot count, and their case is kept: 'shot.final.png' gives
 * the filter PNG with the extension 'png'. A name without such an ending gives no filter.
 */
export function saveAsFilters(name: string): FileFilter[] {
  const [, extension] = /\.([a-z\d]+)$/i.exec(name) ?? []
  return extension ? [{ name: extension.toUpperCase(), extensions: [extension] }] : []
}

export type ScreenshotAction = 'copyImage' | 'saveAs' | 'copyPath' | 'openContainingFolder'
export function buildLibraryScreenshotMenu(canOpenLocalPaths: boolean): MenuGroups<ScreenshotAction> {
  return [
    [
      {
        label: 'Copy image',
        icon: 'i-lucide-copy',
        action: 'copyImage',
        command: 'copyLibraryScreenshotImage',
      },
      {
        label: 'Save as…',
        icon: 'i-lucide-download',
        action: 'saveAs',
        command: 'saveLibraryScreenshotAs',
      },
    ],
    [
      { label: 'Copy path', icon: 'i-lucide-clipboard', action: 'copyPath' },
      ...(canOpenLocalPaths
        ? [
            {
              label: 'Open containing folder',
              icon: 'i-lucide-folder-open',
              action: 'openContainingFolder' as const,
            },
          ]
        : []),
    ],
  ]
}

/** The selection after the artifact at index `before` was removed. */
export function nextArtifactSelection(ids: readonly string[], before: number): string | null {
  // `ids` is the list after the removal, so the same index now holds the following artifact. If
  // the last one was removed, the new last one is chosen; an empty list gives null.
  return ids[Math.min(Math.max(0, before), ids.length - 1)] ?? null
}

/** The width limits of the list in percent, which leave enough room for both the list and the artifact. */
export function artifactListLimits(width: number): { min: number; max: number } {
  // A list needs 240 pixels and an artifact 320. A width of 800 gives 30 to 60 percent. At 400
  // they don't both fit, so both limits become 50. The lower bound of 1 avoids a division by zero.
  const percent = (pixels: number) => Math.ceil((pixels / Math.max(1, width)) * 100)
  const min = Math.min(50, percent(240))
  return { min, max: Math.max(min, 100 - percent(320)) }
}

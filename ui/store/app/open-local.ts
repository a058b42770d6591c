import { reasonOf, toErrorMessage } from '@shared/errors.ts'
import {
  getActivePlatformAdapter,
  hasBackend,
  invokeBackend,
  isRemoteControlClient,
} from '@/platform/backend-bridge.ts'

export interface FilePlace {
  path: string
  line?: number | null
  column?: number | null
}

/** Whether the projects' folders are on this device, and not on another computer. */
export function isLocalDesktopHost(): boolean {
  return hasBackend() && !isRemoteControlClient()
}

/** The last error about a missing editor. The toast with this text has a button to choose an editor. */
export let missingEditor: string | undefined
export async function openFileInEditor({ path, line = null, column = null }: FilePlace): Promise<void> {
  if (!hasBackend()) return
  await invokeBackend('open_in_editor', { request: { path, line, column } }).catch((error: unknown) => {
    if (reasonOf(error) === 'noEditor') missingEditor = toErrorMessage(error)
    throw error
  })
}
export function openPathInEditor(path: string): Promise<void> {
  return openFileInEditor({ path })
}
export async function openPathInFileManager(path: string): Promise<void> {
  if (hasBackend()) await invokeBackend('open_path', { path })
}
export async function openExternalUrl(url: string): Promise<void> {
  await getActivePlatformAdapter().opener.openExternalUrl(url)
}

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

/** Whether the projects' folders are on the machine in front of the person. */
export function isLocalDesktopHost(): boolean {
  return hasBackend() && !isRemoteControlClient()
}

/** In the person's own editor. */
export async function openFileInEditor({ path, line = null, column = null }: FilePlace): Promise<void> {
  if (hasBackend()) await invokeBackend('open_in_editor', { request: { path, line, column } })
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

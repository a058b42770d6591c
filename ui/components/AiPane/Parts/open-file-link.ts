/*
 * Opens a file in the editor and leaves the handling of failures to attempt.
 */
import { attempt } from '@/store/app/attempt.ts'
import { type FilePlace, openFileInEditor } from '@/store/app/open-local.ts'
import { state } from '@/store/app/state.ts'

export async function openFileLink(place: FilePlace): Promise<void> {
  await attempt(state, openFileInEditor(place))
}

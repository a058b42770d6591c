import { attempt } from '@/store/app/attempt.ts'
import { type FilePlace, openFileInEditor } from '@/store/app/open-local.ts'
import { state } from '@/store/app/state.ts'

/** Opens a file that an agent mentioned. The page shows errors. */
export async function openFileLink(place: FilePlace): Promise<void> {
  await attempt(state, openFileInEditor(place))
}

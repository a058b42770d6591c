import type { ForgeItemId } from '@shared/pull-requests/item-id.ts'
import { inject, type InjectionKey, provide } from 'vue'

/** Changes a text as it is then; false when it was sent or thrown away meanwhile, or has nothing to change. */
export type TextUpdate = (change: (text: string) => string) => boolean

/** Where the texts of a review are kept: a file may be uploaded long after its field has gone. */
export interface UploadTargets {
  captureComposerUpdate: () => TextUpdate
  captureReplyUpdate: (threadId: ForgeItemId) => TextUpdate
  captureReviewBodyUpdate: () => TextUpdate
}
const KEY: InjectionKey<UploadTargets> = Symbol('pull-request-upload-targets')

export function provideUploadTargets(targets: UploadTargets): void {
  provide(KEY, targets)
}
export const useUploadTargets = (): UploadTargets | null => inject(KEY, null)

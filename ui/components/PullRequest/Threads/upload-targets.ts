import type { ForgeItemId } from '@shared/pull-requests/item-id.ts'
import { inject, type InjectionKey, provide } from 'vue'

/** Changes the current text. Returns false if nothing was changed, as when the text was sent or discarded meanwhile. */
export type TextUpdate = (change: (text: string) => string) => boolean

/** Provides access to the stored texts of a review, so that uploads can finish after their field is unmounted. */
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

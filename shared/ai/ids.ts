/*
 * Makes ids for messages, segments, attachments and queued prompts, each with its own prefix.
 */
import { createLayoutNodeId } from '../ids.ts'

export const newMessageId = (): string => createLayoutNodeId('msg')
export const newSegmentId = (): string => createLayoutNodeId('seg')
export const newAttachmentId = (): string => createLayoutNodeId('att')
export const newQueuedPromptId = (): string => createLayoutNodeId('qp')

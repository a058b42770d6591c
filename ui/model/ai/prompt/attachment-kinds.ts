/*
 * Sorts attachments into images, videos, audio and other files, and supplies MIME types, names for
 * pasted content and size texts. The kind comes from the corrected MIME type first and from the
 * extension second.
 */
import type { AttachmentKind } from '@shared/ai/prompt-records.ts'
import { formatBytes } from '@/model/app/texts/format-bytes.ts'

const MIME_TYPES: Record<string, string> = {
  png: 'image/png',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  gif: 'image/gif',
  webp: 'image/webp',
  mp4: 'video/mp4',
  mov: 'video/quicktime',
  webm: 'video/webm',
  mp3: 'audio/mpeg',
  wav: 'audio/wav',
  m4a: 'audio/mp4',
  ogg: 'audio/ogg',
  oga: 'audio/ogg',
  opus: 'audio/ogg',
  flac: 'audio/flac',
  aac: 'audio/aac',
}
const USUAL_TYPES: Record<AttachmentKind, string> = {
  image: 'image/png',
  video: 'video/mp4',
  audio: 'audio/mpeg',
  file: 'application/octet-stream',
}
const KINDS: Record<Exclude<AttachmentKind, 'file'>, readonly string[]> = {
  image: ['png', 'jpg', 'jpeg', 'gif', 'webp', 'bmp', 'avif', 'svg'],
  video: ['mp4', 'mov', 'webm', 'mkv', 'avi'],
  audio: ['mp3', 'wav', 'm4a', 'ogg', 'oga', 'flac', 'aac', 'opus'],
}
/**
 * Takes what follows the last dot: 'a.tar.GZ' gives 'gz'. A name without a dot, or ending in one,
 * gives ''.
 */
const extensionOf = (name: string) => (/\.([^.]*)$/.exec(name)?.[1] ?? '').toLowerCase()

/** The file's MIME type. Operating systems report `.ts` files as MPEG video or Qt translations, so these are corrected. */
export const mimeTypeOf = ({ type, name }: Pick<File, 'type' | 'name'>): string =>
  /\.[cm]?ts$/i.test(name) ? 'text/typescript' : type

export function attachmentKindOf(file: Pick<File, 'type' | 'name'>): AttachmentKind {
  const kinds = ['image', 'video', 'audio'] as const
  const type = mimeTypeOf(file).toLowerCase()
  // The extension only counts if the type names no kind: 'song.FLAC' with an empty type is audio.
  // A `.ts` file reported as video has been corrected to text by now, so it ends up as 'file'.
  return (
    kinds.find(kind => type.startsWith(`${kind}/`)) ??
    kinds.find(kind => KINDS[kind].includes(extensionOf(file.name))) ??
    'file'
  )
}
/**
 * An unknown extension falls back to the usual type of the kind, so 'clip' as a video gives
 * 'video/mp4'.
 */
export const mimeTypeForName = (name: string, kind: AttachmentKind): string =>
  MIME_TYPES[extensionOf(name)] ?? USUAL_TYPES[kind]

const PASTED_ENDINGS: Record<AttachmentKind, string> = {
  image: '.png',
  video: '.mp4',
  audio: '.mp3',
  file: '',
}
/**
 * Colons and dots in the time become hyphens: '03:04:05.678Z' turns into '03-04-05-678Z'.
 * Otherwise a pasted 'file', which has no ending, would seem to have the extension '678z'.
 */
export const pastedFileName = (kind: AttachmentKind): string =>
  `pasted-${new Date().toISOString().replace(/[:.]/g, '-')}${PASTED_ENDINGS[kind]}`

/** Maximum size of an attachment without a path, whose content is sent inside the prompt. */
export const ATTACHMENT_INLINE_LIMIT = 20 * 1024 * 1024
export const attachmentSizeText = (bytes: number): string => formatBytes(bytes) || '0 B'

import { type ForgeFields, isDefaultForgeRef, pathAtForge, resolveForgeRef } from '@shared/forge-refs.ts'

/** Images and videos in comments that the forge serves only to signed-in users. The backend fetches them. */
export type ForgeAttachmentKind = 'image' | 'video' | 'other'
/** "pending" while the content is loaded. */
export type ForgeAttachmentEntry = 'pending' | 'failed' | { src: string; kind: ForgeAttachmentKind }

/** Hosts on which GitHub serves images that were pasted into comments. */
const USER_IMAGE_HOSTS: ReadonlySet<string> = new Set([
  'private-user-images.githubusercontent.com',
  'user-images.githubusercontent.com',
])

function isGitHubAttachmentPath(segments: readonly string[]): boolean {
  if (segments[0] === 'user-attachments') return segments[1] === 'assets' && !!segments[2]
  return !!segments[0] && !!segments[1] && segments[2] === 'assets' && segments.slice(3).some(Boolean)
}
function isGitLabUploadPath(segments: readonly string[]): boolean {
  const [uploads, id, name] = segments.slice(-3)
  return segments.length >= 5 && uploads === 'uploads' && /^[\da-f]{32}$/i.test(id!) && !!name
}
function isAzureDevOpsAttachmentPath(segments: readonly string[]): boolean {
  if (segments.length !== 10 || segments.includes('')) return false
  const [, , apis, git, repositories, , pullRequests, number, attachments] = segments
  return (
    apis === '_apis' &&
    git === 'git' &&
    repositories === 'repositories' &&
    pullRequests!.toLowerCase() === 'pullrequests' &&
    /^\d+$/.test(number!) &&
    attachments === 'attachments'
  )
}
const PATH_TESTS: Partial<Record<string, (segments: readonly string[]) => boolean>> = {
  github: isGitHubAttachmentPath,
  gitlab: isGitLabUploadPath,
  'azure-devops': isAzureDevOpsAttachmentPath,
}

/** Whether the URL is an attachment that only the forge's account can load. */
export function isForgeAttachmentUrl(forgeRef: ForgeFields, address: string): boolean {
  const url = URL.parse(address)
  if (url?.protocol !== 'https:' || url.username || url.password) return false
  if (isDefaultForgeRef(forgeRef) && !url.port && USER_IMAGE_HOSTS.has(url.hostname)) return true
  const path = pathAtForge(forgeRef, url.host + url.pathname)
  if (path === null) return false
  return PATH_TESTS[resolveForgeRef(forgeRef).forge]?.(path.replace(/^\/+|\/+$/g, '').split('/')) ?? false
}

/** A link whose text is its URL. Forges embed videos this way. */
function isBareAttachmentLink(anchor: Element, href: string, forgeRef: ForgeFields): boolean {
  return anchor.textContent.trim() === href && isForgeAttachmentUrl(forgeRef, href)
}

const addressesOf = (body: Element, tag: 'img' | 'a', attribute: 'src' | 'href') =>
  [...body.querySelectorAll(`${tag}[${attribute}]`)].map(
    element => [element, element.getAttribute(attribute)!] as const,
  )
const imagesOf = (body: Element, forgeRef: ForgeFields) =>
  addressesOf(body, 'img', 'src').filter(([, src]) => isForgeAttachmentUrl(forgeRef, src))
const linksOf = (body: Element, forgeRef: ForgeFields) =>
  addressesOf(body, 'a', 'href').filter(([anchor, href]) => isBareAttachmentLink(anchor, href, forgeRef))

export function collectForgeAttachmentUrls(body: Element, forgeRef: ForgeFields): string[] {
  const found = [...imagesOf(body, forgeRef), ...linksOf(body, forgeRef)]
  return [...new Set(found.map(([, address]) => address))]
}

export function attachmentKind(contentType: string): ForgeAttachmentKind {
  return (/^(image|video)\//i.exec(contentType)?.[1]!.toLowerCase() as 'image' | 'video') ?? 'other'
}

/** An empty image that stands in while the attachment is loaded. */
const ATTACHMENT_PLACEHOLDER_SRC =
  'data:image/gif;base64,R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7'

/** Replaces the attachments of a rendered text that are loaded by now. */
export function inlineForgeAttachments(
  body: Element,
  read: (address: string) => ForgeAttachmentEntry | undefined,
  forgeRef: ForgeFields,
): void {
  const links = linksOf(body, forgeRef)
  for (const [image, src] of imagesOf(body, forgeRef)) {
    const entry = read(src)
    if (entry === 'pending') {
      image.setAttribute('src', ATTACHMENT_PLACEHOLDER_SRC)
      image.setAttribute('data-attachment-pending', '')
    } else if (typeof entry === 'object' && entry.kind === 'image') image.setAttribute('src', entry.src)
  }
  for (const [anchor, href] of links) {
    const entry = read(href)
    if (typeof entry !== 'object' || entry.kind === 'other') continue
    const media = body.ownerDocument.createElement(entry.kind === 'video' ? 'video' : 'img')
    media.setAttribute('src', entry.src)
    media.setAttribute(entry.kind === 'video' ? 'controls' : 'alt', '')
    anchor.replaceWith(media)
  }
}

/** Whether the page may load an image: only from the forge itself or from a data URL. Other hosts could track the reader. */
export function isKnownPictureHost(forgeRef: ForgeFields, address: string): boolean {
  const url = URL.parse(address)
  if (!url) return false
  if (url.protocol === 'data:') return true
  return (
    pathAtForge(forgeRef, url.host + url.pathname) !== null ||
    (isDefaultForgeRef(forgeRef) && USER_IMAGE_HOSTS.has(url.host) && url.protocol === 'https:')
  )
}

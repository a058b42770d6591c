/*
 * Tests which addresses count as attachments of a forge, and what remains of a rendered comment
 * once attachments are inlined and foreign pictures replaced. The table sets accepted addresses
 * beside near misses in scheme, port, user name, host and path.
 */
import { expect, it } from 'vitest'
import { replaceForeignPictures } from '../app/texts/safe-markdown.ts'
import { inlineForgeAttachments, isForgeAttachmentUrl, isKnownPictureHost } from './forge-attachments.ts'

/**
 * GitLab upload ids need exactly 32 hexadecimal digits; the slice in the table leaves 31 and must
 * be refused.
 */
const id = 'a'.repeat(32)
const gitlab = { forge: 'gitlab', instance: 'git.acme.dev' }
/**
 * This instance lives below a path, so another path on the same host isn't part of the forge.
 */
const below = { forge: 'gitlab', instance: 'acme.dev/git' }
const enterprise = { forge: 'github', instance: 'git.acme.dev' }

it.each([
  [{}, 'https://github.com/user-attachments/assets/1-2-3', true],
  [{}, 'https://private-user-images.githubusercontent.com/1/2.png?jwt=x', true],
  [enterprise, 'https://private-user-images.githubusercontent.com/1/2.png', false],
  [{}, 'http://github.com/user-attachments/assets/1', false],
  [{}, 'https://github.com:8443/user-attachments/assets/1', false],
  [{}, 'https://me@github.com/user-attachments/assets/1', false],
  [{}, 'https://github.com.evil.dev/user-attachments/assets/1', false],
  [gitlab, `https://git.acme.dev/group/project/uploads/${id}/a.png`, true],
  [gitlab, `https://git.acme.dev/group/project/uploads/${id.slice(1)}/a.png`, false],
  [below, `https://acme.dev/git/group/project/uploads/${id}/a.png`, true],
  [below, `https://acme.dev/wiki/group/project/uploads/${id}/a.png`, false],
])("on %o, the attachment %s is only loaded with the forge's account: %s", (ref, address, expected) =>
  expect(isForgeAttachmentUrl(ref, address)).toBe(expected),
)

it('loads images only from the forge, and shows others as links', () => {
  const video = 'https://github.com/user-attachments/assets/1'
  const body = document.createElement('div')
  body.innerHTML = `<img src="https://tracker.dev/p.gif" alt="Build"><a href="https://x.dev"><img src="https://tracker.dev/q.gif"></a>
    <a href="${video}">${video}</a><a href="${video}">Watch</a><img src="${video}">`
  inlineForgeAttachments(body, () => ({ src: 'data:video/mp4;base64,AA', kind: 'video' }), {})
  replaceForeignPictures(body, address => isKnownPictureHost({}, address))
  // Only the link whose text is its address becomes a video. The image with that address keeps its
  // source, because a video entry isn't put into an image element.
  expect([...body.querySelectorAll('img, video')].map(shown => shown.getAttribute('src'))).toEqual([
    'data:video/mp4;base64,AA',
    video,
  ])
  expect(body.querySelector('a')?.outerHTML).toContain('href="https://tracker.dev/p.gif"')
  // The second foreign picture already sits in a link, so its replacement must not nest another
  // one.
  expect(body.querySelectorAll('a a')).toHaveLength(0)
})

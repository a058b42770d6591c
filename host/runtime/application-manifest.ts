export const ICON = '/orvo-icon.png'
const OWN = ['self']

/** The browser reads this manifest only when it installs the application, so the profile is renewed after each change here. */
export const MANIFEST = JSON.stringify({
  name: 'Orvo',
  short_name: 'Orvo',
  version: '1.0.0',
  id: '/',
  start_url: '/',
  scope: '/',
  display: 'standalone',
  display_override: ['unframed', 'window-controls-overlay'],
  isolated_storage: true,
  // Without colours the browser uses those of the person's colour scheme.
  icons: [{ src: ICON, sizes: '512x512', type: 'image/png' }],
  permissions_policy: {
    'controlled-frame': OWN,
    'cross-origin-isolated': OWN,
    'window-management': OWN,
    'clipboard-read': OWN,
    'clipboard-write': OWN,
    // Videos in embedded web pages use it, too.
    fullscreen: ['*'],
    // Without this permission audio and video don't play at all.
    'media-playback-while-not-visible': OWN,
  },
})

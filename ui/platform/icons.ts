import { _api, setCustomIconsLoader } from '@iconify/vue'

// The build packs the icons whose names stand in the code. Names put together at run time come from these whole
// sets, loaded when first needed, never from a server.
setCustomIconsLoader(async () => (await import('@iconify-json/lucide/icons.json')).default, 'lucide')
setCustomIconsLoader(async () => (await import('@iconify-json/catppuccin/icons.json')).default, 'catppuccin')
_api.setFetch(() => Promise.reject(new Error('Icons are bundled.')))

/** The build creates this module. It contains the icons that are used in the code. */
declare module 'virtual:nuxt-ui-icons' {
  export function init(add: (name: string, icon: import('@iconify/vue').IconifyIcon) => void): void
}

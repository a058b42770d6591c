import '@vue/runtime-dom'

declare module '@vue/runtime-dom' {
  interface AriaAttributes {
    'aria-description'?: string
  }
}

import MainWindow from './pages/index.vue'
import { createRouter, createWebHistory, type Router } from 'vue-router'

/** One route a file of `pages/`; `index.vue` is the main window, whose code comes with the rest. */
export function createPageRouter(): Router {
  const pages = {
    ...import.meta.glob(['./pages/*.vue', '!./pages/index.vue']),
    './pages/index.vue': MainWindow,
  }
  return createRouter({
    history: createWebHistory(),
    routes: Object.entries(pages).map(([file, component]) => ({
      path: file.replace('./pages', '').replace('.vue', '').replace('/index', '/'),
      component,
    })),
  })
}

import { mainViews } from '#core/registry/views.ts'

const load = () => import('./lifecycle-view.tsx')

for (const [id, title] of [
  ['lifecycle:inbox', 'Inbox'],
  ['lifecycle:active', 'Active'],
  ['lifecycle:idle', 'Background'],
] as const)
  mainViews.add({ id, title, place: 'lifecycle', load })

import { expect, test } from 'vitest'
import { closeTab, moveTabs, noTabs, openTab, stepTab } from './tabs.ts'

const there = () => true

test('notes open in place or beside, and closing goes to the neighbour', () => {
  let tabs = openTab(noTabs, 'a')
  tabs = openTab(tabs, 'b')
  expect(tabs.open).toEqual(['b'])
  tabs = openTab(openTab(tabs, 'c', true), 'd', true)
  expect([tabs.open, tabs.active]).toEqual([['b', 'c', 'd'], 'd'])
  tabs = closeTab(openTab(tabs, 'b'), 'b')
  expect([tabs.open, tabs.active]).toEqual([['c', 'd'], 'c'])
  tabs = closeTab(closeTab(tabs, 'd'), 'c')
  expect([tabs.open, tabs.active]).toEqual([[], null])
})

test('back and forth pass over notes that are gone', () => {
  const tabs = ['a', 'b', 'c'].reduce((all, path) => openTab(all, path, true), noTabs)
  const back = stepTab(tabs, -1, (path) => path !== 'b')
  expect(back.active).toBe('a')
  expect(stepTab(back, -1, there)).toBe(back)
  expect(stepTab(back, 1, there).active).toBe('b')
  expect(openTab(back, 'd').visited).toEqual(['a', 'd'])
})

test('tabs follow a moved folder and close with a deleted one', () => {
  const tabs = ['x/a', 'x/b', 'xy'].reduce((all, path) => openTab(all, path, true), noTabs)
  expect(moveTabs(tabs, 'x', 'z/x').open).toEqual(['z/x/a', 'z/x/b', 'xy'])
  expect(moveTabs(openTab(tabs, 'x/a'), 'x', null)).toMatchObject({ open: ['xy'], active: 'xy' })
})

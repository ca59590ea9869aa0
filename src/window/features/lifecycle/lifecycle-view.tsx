import { useState } from 'react'
import type { LifecycleOverride } from '#core/note-files/index.ts'
import { useThemeInfo } from '#core/settings/index.ts'
import { Button, EmptyState, lifecycleBucketColor, lifecycleBucketLabel, ViewHeader } from '#core/ui/index.ts'
import { appStore, type ViewId } from '#core/workspace/index.ts'
import { BucketHeader } from './bucket-header.tsx'
import { BUCKET_TEXTS, LIFECYCLE_BUCKET_ICONS } from './bucket-texts.ts'
import { BulkActionBar } from './bulk-action-bar.tsx'
import { DeleteQuestion } from './delete-question.tsx'
import styles from './lifecycle.module.css'
import { SectionedList } from './sectioned-list.tsx'
import { CompactHeader } from './themes/compact-header.tsx'
import { DeskList } from './themes/desk-list.tsx'
import { RegisterList } from './themes/register-list.tsx'
import { useLifecycleList, type LifecycleList } from './use-lifecycle-list.ts'

const BUCKET_OF_VIEW: Partial<Record<ViewId, LifecycleOverride>> = {
  'lifecycle:inbox': 'inbox',
  'lifecycle:active': 'active',
  'lifecycle:idle': 'idle',
}

function Notes({ list }: { list: LifecycleList }) {
  const { appTheme, isDeskTheme } = useThemeInfo()
  if (isDeskTheme) return <DeskList list={list} />
  if (appTheme === 'terminal' || appTheme === 'arcade' || appTheme === 'blueprint')
    return <RegisterList list={list} theme={appTheme} />
  return <SectionedList list={list} />
}

function Bucket({ bucket }: { bucket: LifecycleOverride }) {
  const { isDeskTheme, isTerminal, isArcade, isBlueprint } = useThemeInfo()
  const list = useLifecycleList(bucket)
  const { title, emptyHint } = BUCKET_TEXTS[bucket]
  const icon = LIFECYCLE_BUCKET_ICONS[bucket]
  const Header = isDeskTheme || isTerminal || isArcade || isBlueprint ? CompactHeader : BucketHeader
  return (
    <>
      <ViewHeader title={title} icon={icon} iconColor={lifecycleBucketColor(bucket)} />
      <div className={styles.page}>
        {list && (
          <div className={styles.column}>
            <Header list={list} />
            {list.notes.length > 0 ? (
              <Notes list={list} />
            ) : (
              <EmptyState icon={icon} title={`No notes in ${lifecycleBucketLabel(bucket)}`}>
                {emptyHint}
              </EmptyState>
            )}
            {list.remaining > 0 && (
              <Button className={styles.more} onClick={list.showMore}>
                Show more ({list.remaining} remaining)
              </Button>
            )}
          </div>
        )}
      </div>
      {list && list.selected.size > 0 && <BulkActionBar list={list} />}
      {list?.deleting && <DeleteQuestion note={list.deleting} list={list} />}
    </>
  )
}

/** The notes of one stage of life: captured, in work, or left alone. */
export default function LifecycleView() {
  const current = BUCKET_OF_VIEW[appStore((state) => state.currentView)]
  // Stays until the page has left.
  const [bucket, setBucket] = useState(current)
  if (current && current !== bucket) setBucket(current)
  return bucket && <Bucket bucket={bucket} />
}

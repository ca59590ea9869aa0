import { Video } from 'lucide-react'
import { plannerController } from '#core/planner/index.ts'
import { shellController } from '#core/platform/shell-controller.ts'
import { IconButton } from '#core/ui/index.ts'
import { withHttpScheme } from '../planner-view.ts'

export function joinCall(url: string) {
  plannerController.eventJoined()
  shellController.openExternal(withHttpScheme(url))
}

export const JoinButton = ({ label, url }: { label: string; url: string }) => (
  <IconButton icon={Video} label={label} onClick={() => joinCall(url)} />
)

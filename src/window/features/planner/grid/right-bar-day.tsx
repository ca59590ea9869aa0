import { Planner } from './planner.tsx'

export default function RightBarDay() {
  return <Planner surface="right_bar" />
}

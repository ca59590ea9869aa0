import { File } from 'lucide-react'
import { TreeRow } from './row.tsx'

const NAMES = ['רשימת המשימות של כל השנה', 'قائمة المهام للسنة كلها', 'Everything to do this year', 'קצר', 'Short']

export default function Rows() {
  return (
    <div role="tree" style={{ width: 120 }}>
      {NAMES.map((name) => (
        <TreeRow key={name} name={name} icon={File} depth={0} />
      ))}
    </div>
  )
}

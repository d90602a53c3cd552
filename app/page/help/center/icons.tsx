/*
 * Draws the small icons of the help center. The section icons are created once, when the module
 * loads, and looked up by name, while the chevron is mirrored through CSS in right-to-left text.
 */
import {
  BookOpen,
  ChevronRight,
  CircleHelp,
  Cpu,
  FileText,
  Landmark,
  LayoutGrid,
  Rocket,
} from 'lucide-react';

/** Keys are the icon names in the manifest. */
const sectionIcons = new Map([
  ['RocketLaunch', <Rocket size={16} />],
  ['BookOpen', <BookOpen size={16} />],
  ['Squares2X2', <LayoutGrid size={16} />],
  ['CpuChip', <Cpu size={16} />],
  ['BuildingLibrary', <Landmark size={16} />],
  ['QuestionMarkCircle', <CircleHelp size={16} />],
]);

/**
 * A name that isn't in the map gets the file icon.
 */
export function SectionIcon({ name }: { name: string }) {
  return (
    <span aria-hidden className="shrink-0">
      {sectionIcons.get(name) ?? <FileText size={16} />}
    </span>
  );
}

/** Points in the reading direction. */
export function ForwardChevron() {
  return <ChevronRight size={14} aria-hidden className="shrink-0 text-muted rtl:-scale-x-100" />;
}

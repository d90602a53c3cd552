export { Badge } from './badge';
export { Button } from './button';
export { classNames } from './class-names';
export { Dialog } from './dialog';
export { EmptyState } from './empty-state';
export { ExternalLink } from './external-link';
export {
  controlClasses,
  NumberField,
  SelectField,
  TextAreaField,
  TextField,
  type SelectOption,
} from './field';
export { IconButton } from './icon-button';
export { lazyPanel } from './lazy-panel';
export { Menu, type MenuItem } from './menu';
export { Modal } from './modal';
export { Money } from './money';
export { Panel } from './panel';
export { ResultLine } from './result-line';
export { SkeletonBar } from './skeleton-bar';
export { Spinner } from './spinner';
export { StatusDot } from './status-dot';
export { Switch } from './switch';
export { Table, type Column } from './table';
export { Tabs, type Tab } from './tabs';
export { Toast, ToastStack } from './toast';
export { toneText, type Tone } from './tones';

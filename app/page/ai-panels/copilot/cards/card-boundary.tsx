import { Component, type ReactNode } from 'react';
import { useI18n } from '../../../foundation/i18n';
import { Notice } from '../../../foundation/ui';

function OutdatedProposal() {
  const { t } = useI18n();
  return <Notice tone="warn">{t('copilot.outdatedProposal')}</Notice>;
}

interface CardBoundaryProps {
  onFailure: () => void;
  children: ReactNode;
}

/** After an update, a stored proposal may lack what its card needs. The chat must go on all the same. */
export class CardBoundary extends Component<CardBoundaryProps, { hasFailed: boolean }> {
  override state = { hasFailed: false };

  static getDerivedStateFromError() {
    return { hasFailed: true };
  }

  override componentDidCatch() {
    this.props.onFailure();
  }

  override render() {
    return this.state.hasFailed ? <OutdatedProposal /> : this.props.children;
  }
}

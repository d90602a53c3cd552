import { useState, type ReactNode } from 'react';
import { useAuth } from '../../foundation/auth';
import { StrategySignalNotices } from '../../strategy-lab';
import { StockAnalysisDialogs } from '../panels/stock-analysis-dialog';
import { createDesk, DeskContext } from './desk';
import { DeskWork } from './desk-work';

function UserDesk({ userId, children }: { userId?: string | undefined; children: ReactNode }) {
  const [desk] = useState(() => createDesk(userId));
  return (
    <DeskContext value={desk}>
      <DeskWork desk={desk} />
      <StrategySignalNotices />
      <StockAnalysisDialogs />
      {children}
    </DeskContext>
  );
}

/**
 * Creates the desk once for each window and signed-in user, and does its work there: strategies,
 * alerts and the account go on whatever screen is open.
 */
export function DeskProvider({ children }: { children: ReactNode }) {
  const { user } = useAuth();
  return (
    <UserDesk key={user?.uid} userId={user?.uid}>
      {children}
    </UserDesk>
  );
}

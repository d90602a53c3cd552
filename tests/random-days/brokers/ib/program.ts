/** The stand-in for IB Gateway. Each day runs its own, by the day's clock. */
export { startIbGatewayStandIn } from '../../../../stand-ins/ib-gateway';

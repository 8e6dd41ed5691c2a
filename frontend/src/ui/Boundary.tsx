import { Component, type ReactNode } from "react";

interface Props {
  /** The data that is drawn. If it changes after a failure, drawing is tried again. */
  of?: unknown;
  /** Shown when drawing fails. */
  instead: ReactNode;
  children: ReactNode;
}

/** Catches errors while drawing its children, so that the rest of the page stays. */
export class Boundary extends Component<Props, { of: unknown; failed: boolean }> {
  override state = { of: this.props.of, failed: false };

  static getDerivedStateFromProps = ({ of }: Props, state: { of: unknown }) =>
    of === state.of ? null : { of, failed: false };
  static getDerivedStateFromError = () => ({ failed: true });

  override render() {
    return this.state.failed ? this.props.instead : this.props.children;
  }
}

import { Component, type ReactNode } from "react";

interface Props {
  /** What is drawn: with something else, drawing is tried anew. */
  of?: unknown;
  /** Shown when drawing fails. */
  instead: ReactNode;
  children: ReactNode;
}

/** Keeps a failure to draw something from what stands around it. */
export class Boundary extends Component<Props, { of: unknown; failed: boolean }> {
  override state = { of: this.props.of, failed: false };

  static getDerivedStateFromProps = ({ of }: Props, state: { of: unknown }) =>
    of === state.of ? null : { of, failed: false };
  static getDerivedStateFromError = () => ({ failed: true });

  override render() {
    return this.state.failed ? this.props.instead : this.props.children;
  }
}
